// Brings the account files into line with the zone's accounts.
//
// A rewritten file has the host's own lines first, byte for byte and in their order, then the
// managed entries that it had, then the new ones. A file that needs no change is not touched.
#pragma once

#include "base/accounts/account_file.h"

namespace zorv {

// In strict mode the entries that the zone doesn't manage are removed, unless their id is 0.
struct StrictMode {
    bool users = false;
    bool groups = false;
};

// What has become of users. A user that was added as disabled is among the locked ones.
struct UserChanges {
    NameSet added{};
    NameSet locked{};
    NameSet unlocked{};
    NameSet removed{};
};

struct UpdateOutcome {
    // Only changes that have reached their file, as only those are recorded in the audit trail.
    UserChanges changes{};
    // A file could not be written. Running the update again finishes the work.
    bool failed = false;
};

// Rewrites /etc/passwd, /etc/shadow and /etc/group, in this order. The caller has held the
// account-file locks since it read `files`. Failures are logged and recorded, not thrown.
UpdateOutcome updateLocalFiles(const LocalAccountFiles& files, const ZoneAccounts& zone,
                               StrictMode strict);

}  // namespace zorv
