// The records that the objects of an authorization store carry in `msDS-AzApplicationData`.
// Hierarchical zones use the text form, classic zones the binary form; docs/rights.md has both.
//
// Every reader throws BadDataException "bad app data" for a truncated or malformed record. Each
// writer is the inverse of the reader with the same name, and throws the same exception for a value
// that its form can't represent.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zorv::sam {

// When the three parts of a store last changed, as Windows file times; 0 when unknown.
struct StoreTimes {
    int64_t assignments = 0;
    int64_t roles = 0;
    int64_t rights = 0;

    friend bool operator==(const StoreTimes&, const StoreTimes&) = default;
};

struct RoleRecord {
    // The hours in which the role applies: TIME_BOX_SIZE bytes. For writers, empty means all hours.
    std::string timeBox{};
    uint32_t sysRights = 0;
    bool allowLocalUser = false;
    bool visible = true;
    std::string customAttr{};

    friend bool operator==(const RoleRecord&, const RoleRecord&) = default;
};

struct CommandRecord {
    std::string command{};
    int form = 0;
    // "user" or "user:group".
    std::string runAs{};
    int priority = 0;
    uint32_t umask = 0;
    int flags = 0;
    std::string keepEnv{};
    std::string deleteEnv{};
    std::string addEnv{};
    std::string path{};
    // The binary form has none of the following.
    std::string shellRunAs{};
    std::string seRole{};
    std::string seType{};
    std::string digest{};

    friend bool operator==(const CommandRecord&, const CommandRecord&) = default;
};

struct AssignmentRecord {
    // When the assignment begins and ends, in seconds since 1970; 0 means no limit.
    int64_t start = 0;
    int64_t end = 0;
    // One of the letters of principal_type.h. The binary form has none.
    std::string principalType{};
    std::string customAttr{};

    friend bool operator==(const AssignmentRecord&, const AssignmentRecord&) = default;
};

struct ComputerRoleRecord {
    // The group whose computers hold the role, as "sAMAccountName@domain".
    std::string group{};
    std::string customAttr{};

    friend bool operator==(const ComputerRoleRecord&, const ComputerRoleRecord&) = default;
};

// Readers and writers of the text form. A PAM right is a shell pattern for application names.
StoreTimes readStoreTimes(std::string_view data);
RoleRecord readRole(std::string_view data);
std::string readPamRight(std::string_view data);
CommandRecord readCommandRight(std::string_view data);
AssignmentRecord readAssignment(std::string_view data);
ComputerRoleRecord readComputerRole(std::string_view data);

std::string writeStoreTimes(const StoreTimes& times);
std::string writeRole(const RoleRecord& role);
std::string writePamRight(std::string_view application);
std::string writeCommandRight(const CommandRecord& command);
std::string writeAssignment(const AssignmentRecord& assignment);
std::string writeComputerRole(const ComputerRoleRecord& role);

// Readers and writers of the binary form. The store flag says whether the store is enabled. A role
// record holds only the time box; its reader takes the system rights from
// `quorad.classiczone.auditlevel`.
bool readStoreFlag(std::string_view data);
RoleRecord readRoleBinary(std::string_view data);
std::string readPamRightBinary(std::string_view data);
CommandRecord readCommandRightBinary(std::string_view data);
AssignmentRecord readAssignmentBinary(std::string_view data);

std::string writeStoreFlag(bool enabled);
std::string writeRoleBinary(const RoleRecord& role);
std::string writePamRightBinary(std::string_view application);
std::string writeCommandRightBinary(const CommandRecord& command);
std::string writeAssignmentBinary(const AssignmentRecord& assignment);

// Throws BadDataException "bad app data".
[[noreturn]] void throwBadAppData();

}  // namespace zorv::sam
