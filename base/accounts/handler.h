// Keeps track of the host's local accounts. When `quorad.local.account.manage` is on, it also
// writes the zone's local accounts into the account files. Any thread may call it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/accounts/account_maps.h"
#include "base/accounts/writers.h"
#include "base/foundation/file_stamp.h"
#include "base/foundation/gate.h"
#include "base/foundation/snapshot.h"

namespace zorv {

class LocalAccountHandler final {
public:
    enum class Result {
        // The files match the zone, or management is off.
        done,
        // Some of the zone's data was missing or refused. The known accounts were written, but not
        // every account that the zone or strict mode removes is gone.
        incomplete,
        // Another program holds a lock of the account files.
        locked,
        // A file could not be read or written; the log says why.
        failed,
    };

    static LocalAccountHandler& instance();

    // Reads the zone's profiles and roles; with `force`, the profiles come from the directory. If
    // they have changed since the last update, it updates the account files and then starts the
    // notification command. After a failure that may pass, it queues a retry on "bg-SECOND". Throws
    // what `Gate::enter` throws when another reload does not end in time.
    Result reload(bool force = false);

    // Returns the accounts that the files have now, overlaid with the zone's accounts of the last
    // reload. It neither waits for a reload nor asks the directory. Throws SystemException when a
    // file can't be read.
    std::shared_ptr<const AccountMaps> getLocalAccounts();
    // Returns the zone's accounts. It reloads first if no reload has read them yet, and throws
    // TryAgainException when that fails.
    std::shared_ptr<const ZoneAccounts> getManagedAccounts();

private:
    // The state of the role assignments on which an update of the files is based.
    struct Rights {
        int64_t cacheTime = 0;
        std::optional<sam::LocalAccountAssignments> assignments;

        friend bool operator==(const Rights&, const Rights&) = default;
    };
    struct Maps {
        std::vector<std::optional<FileStamp>> stamps;
        std::shared_ptr<const ZoneAccounts> zone;
        AccountMaps accounts;
    };

    LocalAccountHandler() = default;
    static Rights readRights();
    Result manageAccounts(bool force, StrictMode strict, UserChanges& changes);
    bool accountFilesExist();
    void scheduleRetry(Result result);

    Gate m_gate{"reloading the local accounts"};
    // Only the thread that is inside `m_gate` uses these members.
    std::optional<Rights> m_written;
    bool m_shadowExists = false;
    bool m_sourceFailed = false;
    int m_failures = 0;

    Snapshot<ZoneAccounts> m_zone;
    Snapshot<Maps> m_maps;
};

}  // namespace zorv
