// Roles, and the local accounts that they bring about.

#include "base/accounts/handler.h"
#include "base/membership/user_groups.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/system/account_files.h"
#include "base/users/find.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

// Indexed by the value of `sam::LoadResult`, so the order must follow that enumeration. `failed`
// has no text, because the command throws before it would look here.
constexpr const char* LOAD_RESULTS[] = {"installed", "not needed", "busy"};
// Indexed by the result of `LocalAccountHandler::reload`. The null pointer at index 0 means that
// there is no fault, and the command tests for just that.
constexpr const char* RELOAD_FAULTS[] = {nullptr, "The zone's accounts are not fully known",
                                         "The account files are locked",
                                         "An account file could not be read or written"};
// Indexed by the state of a managed user or group, so a new state needs a text at its own
// position. State 0 leaves the name without a word after it.
constexpr const char* STATES[] = {"", "enabled", "disabled", "removed"};

// The words may come in any order, but their case counts: "force" is found and "Force" is not.
bool has(const Arguments& arguments, std::string_view word) {
    return listContains(arguments, word, Case::exact);
}

// Fetches the groups before anybody asks for roles, because a role can be assigned to a group as
// well as to the user. An unusable user is returned as it is, and callers must check for it.
ADObject userWithGroups(const std::string& name) {
    const ADObject user = findUserByName(name);
    if (isUsable(user)) fetchGroups(user, defaultOps);
    return user;
}

// One list mixes three kinds of rows, told apart by "tname": "a" is a role with its rights, "p" a
// PAM application and "c" a command. A row of another kind prints nothing.
void showRoles(const ADObjectList& rows, std::ostream& out) {
    for (const ADObject& row : rows) {
        const std::string kind = row.getString("tname");
        const std::string name = row.getString("name");
        if (kind == "a") out << "role " << name << " rights " << row.getString("sysrights") << '\n';
        if (kind == "p")
            out << "application " << name << ' ' << row.getString("application") << '\n';
        if (kind == "c") out << "command " << name << ' ' << row.getString("cmd") << '\n';
    }
}

const Commands commands = {
    {"load-rights", "[force] [from-ad]", "loads the authorization store when it has changed",
     [](const Arguments& arguments, std::ostream& out) {
         const sam::LoadResult result = sam::loadSamAndReload(
             {.force = has(arguments, "force"), .reloadFromAD = has(arguments, "from-ad")});
         // This must come before the next line, which uses the result as an index into
         // `LOAD_RESULTS`.
         if (result == sam::LoadResult::failed) throw SystemException("The load has failed");
         out << LOAD_RESULTS[static_cast<int>(result)] << '\n';
         return Answer::ok;
     }},
    {"roles", "NAME", "lists the roles and rights of a local user, or else of a directory user",
     [](const Arguments& arguments, std::ostream& out) {
         // A local account hides a directory user of the same name. Its roles are looked up by
         // name, uid and gid, the two numbers being passed as text, and no groups are fetched from
         // the directory.
         if (const auto local = localGetpwnam(arguments[0])) {
             showRoles(sam::GetRolesForUser(sam::LocalUser{local->name, std::to_string(local->uid),
                                                           std::to_string(local->gid)}),
                       out);
             return Answer::ok;
         }
         const ADObject user = userWithGroups(arguments[0]);
         if (!isUsable(user)) return Answer::notFound;
         showRoles(sam::GetRolesForUser(user), out);
         return Answer::ok;
     }},
    {"app", "NAME APPLICATION", "tells whether a role lets a user use a PAM application now",
     [](const Arguments& arguments, std::ostream& out) {
         const ADObject user = userWithGroups(arguments[0]);
         if (!isUsable(user)) return Answer::notFound;
         // The answer counts for this moment, since roles can have a start and an end.
         out << (sam::PamAppOk(user, arguments[1]) ? "allowed\n" : "denied\n");
         return Answer::ok;
     }},
    {"local-accounts", "[force]", "updates the managed local accounts and lists them",
     [](const Arguments& arguments, std::ostream& out) {
         LocalAccountHandler& handler = LocalAccountHandler::instance();
         const auto result = handler.reload(has(arguments, "force"));
         // Any result but 0 has a text and ends the command, so the accounts are listed only after
         // a reload without a fault.
         if (const char* fault = RELOAD_FAULTS[static_cast<int>(result)])
             throw SystemException(fault);
         // Taken after the reload, so that the states shown are those which it has left. Users and
         // groups are both read from this one object.
         const auto zone = handler.getManagedAccounts();
         for (const auto& [name, user] : zone->users)
             out << "user " << name << ' ' << STATES[static_cast<int>(user.state)] << '\n';
         for (const auto& [name, group] : zone->groups)
             out << "group " << name << ' ' << STATES[static_cast<int>(group.state)] << '\n';
         return Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
