// The one place in the process that knows the host's local accounts and, when
// "quorad.local.account.manage" is on, writes the zone's accounts into the account files.
// Any thread may call it.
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
        // The files are in line with the zone, or management is off.
        done,
        // What was known is in the files, but some data was missing and no account was removed.
        incomplete,
        // Another program holds a lock of the account files.
        locked,
        // A file could not be read or written; the log says why.
        failed,
    };

    static LocalAccountHandler& instance();

    // Reads the zone's profiles and roles, with `force` from the directory. When they have changed
    // since the files were last brought into line, does so again and then starts the notification
    // command. Where another try can help, one is queued on "bg-SECOND". Throws what `Gate::enter`
    // throws when the turn of this reload doesn't come.
    Result reload(bool force = false);

    // The accounts of the files as they are now, and over them the zone's as of the last reload.
    // Waits for no reload and asks no directory. Throws SystemException when a file can't be read.
    std::shared_ptr<const AccountMaps> getLocalAccounts();
    // The zone's accounts, after a reload if there was none yet. Throws when that one has failed.
    std::shared_ptr<const ZoneAccounts> getManagedAccounts();

private:
    // What the files were last brought into line with, apart from the profiles.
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
    // These belong to the thread that is inside the gate.
    std::optional<Rights> m_written;
    bool m_shadowExists = false;
    bool m_sourceFailed = false;
    int m_failures = 0;

    Snapshot<ZoneAccounts> m_zone;
    Snapshot<Maps> m_maps;
};

}  // namespace zorv
