// Who is in which group.

#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/result_codes.h"
#include "base/membership/group_members.h"
#include "base/membership/user_groups.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

// A line for each SID, with the name of its account.
void showAccounts(const ADAttribute& sids, std::ostream& out) {
    // The text of each SID is printed even when its account can't be found, with "?" for the name,
    // so one unresolvable SID neither ends the list nor drops a line.
    for (const std::string& sid : sids) {
        const ADObject account = find(SID(sid), *getUserAndGroupAttributes(), defaultOps);
        out << sid << ' ' << (isUsable(account) ? account.getString(PN::AD_SAMACCOUNTNAME) : "?")
            << '\n';
    }
}

const Commands commands = {
    {"groups", "NAME", "shows the directory groups that a user is in",
     [](const Arguments& arguments, std::ostream& out) {
         const ADObject user = findUserByName(arguments[0]);
         if (!isUsable(user)) return Answer::notFound;
         // Nothing is returned here, so `groupsAreKnown` is asked afterwards. Without that check a
         // failed fetch would look like a user who is in no group.
         fetchGroups(user, defaultOps);
         if (!groupsAreKnown(user))
             throw BaseException("The groups cannot be looked up", result::NETWORK_ERROR);
         showAccounts(user[PN::ZORV_GROUPSIDLIST], out);
         return Answer::ok;
     }},
    {"members", "GROUP", "shows the Unix members of a group, and the SIDs of all its members",
     [](const Arguments& arguments, std::ostream& out) {
         // With private groups included, the name may also be that of a group that exists just for
         // one user.
         const ADObject group = findGroupByName(arguments[0], PrivateGroups::include);
         if (!isUsable(group)) return Answer::notFound;
         // A failed refresh has to end the command, because the two lists below would otherwise be
         // printed empty or old as if they were the answer.
         if (!checkMembershipRefresh(group, defaultOps))
             throw BaseException("The members cannot be looked up", result::NETWORK_ERROR);
         out << "unix: " << joinComma(group[PN::ZORV_MEMBERS]) << '\n'
             << "directory: " << joinComma(group[PN::ZORV_EXPANDEDADMEMBERS]) << '\n';
         return Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
