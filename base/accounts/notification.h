// Tells the administrator's command, "quorad.local.account.notification.cli", which users have
// changed:
//
//   COMMAND -c "MACHINE" -z "ZONE" -n ADDED,... -l LOCKED,... -u UNLOCKED,... -r REMOVED,...
//
// The quotes are part of the arguments. Long lists are spread over several runs.
#pragma once

#include <functional>
#include <string>

#include "base/accounts/writers.h"

namespace zorv {

// Starts the command, several times if needed, and does not wait for it. Call it after releasing
// the account-file locks, which the command may need. `zoneDN` is called only if a command will
// run. Failures are logged and recorded in the audit trail, not thrown.
void invokeNotificationCli(const UserChanges& changes, const std::function<std::string()>& zoneDN);

}  // namespace zorv
