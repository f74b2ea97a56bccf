// Tells the administrator's command, "quorad.local.account.notification.cli", which users have
// changed:
//
//   COMMAND -c "MACHINE" -z "ZONE" -n added,users -l locked,users -u unlocked,users -r
//   removed,users
//
// The quotes are part of the arguments. Long lists are spread over several runs.
#pragma once

#include <functional>
#include <string>

#include "base/accounts/writers.h"

namespace zorv {

// Starts the runs and doesn't wait for them; call it without the account-file locks, which the
// command may need. `zoneDN` is only asked when there is something to run. Failures are logged and
// recorded in the audit trail, not thrown.
void invokeNotificationCli(const UserChanges& changes, const std::function<std::string()>& zoneDN);

}  // namespace zorv
