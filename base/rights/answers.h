// The argument and result types of queries to the authorization store.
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

// Combines the rights of two roles. RIGHT_NO_AUDIT is kept only if both roles have it; every other
// bit is kept if either role has it.
constexpr uint32_t mergeFlags(uint32_t a, uint32_t b) {
    return ((a | b) & ~RIGHT_NO_AUDIT) | (a & b & RIGHT_NO_AUDIT);
}

// Returns whether `rights` has RIGHT_ALWAYS_PERMIT_LOGIN.
constexpr bool bit6Set(uint32_t rights) { return (rights & RIGHT_ALWAYS_PERMIT_LOGIN) != 0; }

struct SysRights {
    // The merged rights of the roles that apply now; 0 when no role applies.
    uint32_t rights = 0;
    // Whether any assigned role makes the user visible, even a role that does not apply now.
    bool visible = false;

    friend bool operator==(const SysRights&, const SysRights&) = default;
};

// The kind of the joined zone. It selects the record format and some rules of the queries.
enum class ZoneStyle { classic, hierarchical };

// A bulk fill asks for `quick` answers: if all users have the same answer, no SQL is run.
enum class Answer { exact, quick };

// Whether a list covers the assignments of all roles, or only of roles that make users visible.
enum class Roles { all, visibleOnly };

// An account of /etc/passwd, with its ids as decimal text.
struct LocalUser {
    std::string name;
    std::string uid;
    std::string gid;
};

// A LocalUser with this name makes `GetRolesForUser` list the assignments of all computer roles.
inline constexpr std::string_view ALL_USERS = "all users";

// The principals whose assignments can apply to directory users.
struct Assignments {
    // The SIDs of directory groups, as text.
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
    // The uids, as decimal text.
    std::set<std::string> uids;
    bool allUsers = false;
    // More accounts may have a role, for instance because the load skipped a malformed assignment.
    bool mayBeIncomplete = false;

    friend bool operator==(const LocalAccountAssignments&,
                           const LocalAccountAssignments&) = default;
};

}  // namespace zorv::sam
