// The values that questions to the authorization store take and give.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>

namespace zorv::sam {

// The bits of a role's system rights that the store itself interprets.
inline constexpr uint32_t RIGHT_NORMAL_SHELL = 0x08;
inline constexpr uint32_t RIGHT_NO_AUDIT = 0x10;
inline constexpr uint32_t RIGHT_AUDIT_REQUIRED = 0x20;
inline constexpr uint32_t RIGHT_ALWAYS_PERMIT_LOGIN = 0x40;

// The rights of somebody with both roles: RIGHT_NO_AUDIT needs both, every other bit either one.
constexpr uint32_t mergeFlags(uint32_t a, uint32_t b) {
    return ((a | b) & ~RIGHT_NO_AUDIT) | (a & b & RIGHT_NO_AUDIT);
}

// Whether the rights always permit login.
constexpr bool bit6Set(uint32_t rights) { return (rights & RIGHT_ALWAYS_PERMIT_LOGIN) != 0; }

struct SysRights {
    // Merged over the roles that apply now; 0 when none does.
    uint32_t rights = 0;
    // Some assigned role makes the user visible, whether it applies now or not.
    bool visible = false;

    friend bool operator==(const SysRights&, const SysRights&) = default;
};

// The kind of the joined zone decides the form of its records and some rules of the answers.
enum class ZoneStyle { classic, hierarchical };

// A bulk load asks for quick answers: those that are the same for all users cost no query.
enum class Answer { exact, quick };

// Which roles' assignments a list takes in.
enum class Roles { all, visibleOnly };

// An account of /etc/passwd, its ids as decimal text.
struct LocalUser {
    std::string name;
    std::string uid;
    std::string gid;
};

// As the name of a LocalUser, asks `GetRolesForUser` for the assignments of all computer roles.
inline constexpr std::string_view ALL_USERS = "all users";

// The principals whose assignments can apply to directory users.
struct Assignments {
    // SIDs as text.
    std::set<std::string> groups;
    // Principal keys: a DN in lower case, or "cn=" and the SID of a foreign user.
    std::set<std::string> users;
    std::set<std::string> localGroups;
    bool allUsers = false;
};

// The principals whose assignments apply to local accounts.
struct LocalAccountAssignments {
    std::set<std::string> groups;
    std::set<std::string> users;
    // As decimal text.
    std::set<std::string> uids;
    bool allUsers = false;
    // Further accounts may have a role, as when the load has left out a malformed assignment.
    bool mayBeIncomplete = false;

    friend bool operator==(const LocalAccountAssignments&,
                           const LocalAccountAssignments&) = default;
};

}  // namespace zorv::sam
