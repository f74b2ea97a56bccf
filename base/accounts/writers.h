// Rewrites the account files so that they match the zone's accounts.
//
// A rewritten file has the unmanaged lines first, unchanged and in their order, then the managed
// entries that it already had, then the new entries. A file that needs no change is not touched.
#pragma once

#include "base/accounts/account_file.h"

namespace zorv {

// In strict mode the entries that the zone doesn't manage are removed, unless their id is 0.
struct StrictMode {
    bool users = false;
    bool groups = false;
};

// The users that an update has changed. A user that was added as disabled is listed in `locked`.
struct UserChanges {
    NameSet added{};
    NameSet locked{};
    NameSet unlocked{};
    NameSet removed{};
};

struct UpdateOutcome {
    // The changes that were actually written. The audit trail records the same changes.
    UserChanges changes{};
    // A file could not be written. Running the update again finishes the work.
    bool failed = false;
};

// Rewrites /etc/passwd, /etc/shadow, /etc/group and, where it exists, /etc/gshadow. The caller has
// held the account-file locks since it read `files`. Failures are logged and recorded, not thrown.
UpdateOutcome updateLocalFiles(const LocalAccountFiles& files, const ZoneAccounts& zone,
                               StrictMode strict);

}  // namespace zorv
