// Logons, passwords and tickets.

#include "base/agent/agent.h"
#include "base/foundation/result_codes.h"
#include "base/users/find.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

// Like the daemon, it turns to the saved ticket when no KDC answers.
Answer logOn(const Arguments& arguments, std::ostream& out) {
    const std::string &name = arguments[0], &password = arguments[1];
    ADObject user = findUserByName(name, defaultOps, ForeignUser::create);
    if (!isUsable(user)) return Answer::notFound;
    try {
        ADAgent::getPlainTextUser(name, password, user);
        out << "checked by the KDC: ";
    } catch (const BaseException& e) {
        if (e.rc() != result::NETWORK_ERROR) throw;
        ADAgent::validateUserServiceTicket(cloneAgentContext(), name, password, user);
        out << "checked offline: ";
    }
    out << user.dn() << '\n';
    return Answer::ok;
}

const Commands commands = {
    {"logon", "NAME PASSWORD", "checks a user's password, online or offline", logOn},
    {"passwd", "NAME OLD NEW", "changes a user's password",
     [](const Arguments& arguments, std::ostream&) {
         ADAgent::changeUserPassword(arguments[0], arguments[2], arguments[1]);
         return Answer::ok;
     }},
    {"reset", "NAME NEW ADMIN PASSWORD", "has an administrator set a user's password",
     [](const Arguments& arguments, std::ostream&) {
         ADAgent::setUserPassword(arguments[0], arguments[1], arguments[2], arguments[3]);
         return Answer::ok;
     }},
    {"prevalidate", "", "saves the tickets with which the configured users can log on offline",
     [](const Arguments&, std::ostream&) {
         ADAgent::updateUserServiceTickets();
         return Answer::ok;
     }},
    {"renew", "[NAME]", "renews the tickets that are due, or all those of one Unix user",
     [](const Arguments& arguments, std::ostream& out) {
         KerberosContext context = cloneAgentContext();
         out << "renewed: " << renewKrb5Credentials(context, arguments.empty() ? "" : arguments[0])
             << '\n';
         return Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
