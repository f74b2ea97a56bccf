/*
 * Brings the local account files in line with the zone's profiles and role assignments, and serves
 * snapshots of the result. A reload reads the rights and profiles, takes the file locks, publishes
 * the selected zone accounts and rewrites the files if something has changed. It then notifies
 * about changed users and queues another try where that can help. `m_written` holds the rights
 * that the files were last fully written for, and is empty when they must be written again. The
 * getters work on the published accounts and rebuild their snapshot when a file or the zone data
 * changes.
 */
#include "base/accounts/handler.h"

#include <unistd.h>

#include "base/accounts/lock_set.h"
#include "base/accounts/notification.h"
#include "base/accounts/zone_accounts.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/zones/hierarchy.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

using Shadow = LocalAccountFiles::Shadow;

constexpr std::chrono::minutes LONGEST_RELOAD{10};
constexpr int64_t DEFAULT_RETRY_SECONDS = 5;
// A fault that lasts doubles the time to the next try, this many times at most.
constexpr int MOST_DOUBLINGS = 7;

bool exists(const char* path) { return access(path, F_OK) == 0; }

StrictMode configuredStrictMode() {
    const std::string key = PN::QUORAD_LOCAL_ACCOUNT_MANAGE_STRICT;
    // The general key is the default for both files, and the key of one file overrides it. If it
    // is true and ".group" is false, only users are handled strictly.
    const bool both = Props().getBool(key, false);
    return {Props().getBool(key + ".passwd", both), Props().getBool(key + ".group", both)};
}

std::string joinedZoneDN() {
    return loadedZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->fetchOwnZoneObject().dn();
}

}  // namespace

LocalAccountHandler& LocalAccountHandler::instance() {
    // The handler is never destroyed, so background tasks can still use it while the process
    // exits.
    static auto& handler = *new LocalAccountHandler;
    return handler;
}

LocalAccountHandler::Result LocalAccountHandler::reload(bool force) {
    const bool manage = Props().getBool(PN::QUORAD_LOCAL_ACCOUNT_MANAGE, false);
    const StrictMode strict = configuredStrictMode();
    LOG(logger, DEBUG,
        "Start reloading local accounts, force:%s, zone profiles:%s, user strict mode:%s, group "
        "strict mode:%s",
        boolToString(force).c_str(), boolToString(manage).c_str(),
        strict.users ? "enabled" : "disabled", strict.groups ? "enabled" : "disabled");

    // The pass is held until the function returns, so the notification and the retry count are
    // covered too.
    const Gate::Pass pass = m_gate.enter(Deadline::after(LONGEST_RELOAD));
    if (!manage) {
        LOG(logger, DEBUG, "Local account management feature is disabled");
        m_zone.set({});
        // Forgetting the last write makes the first reload after the feature is enabled again
        // write the files, even if the rights are the same.
        m_written.reset();
        return Result::done;
    }
    UserChanges changes;
    const Result result = manageAccounts(force, strict, changes);
    // This runs for a failed result too, because some changes may have been made before the
    // failure. The zone's DN is passed as a function, so it isn't fetched before it is asked for.
    invokeNotificationCli(changes, joinedZoneDN);
    scheduleRetry(result);
    LOG(logger, DEBUG, "Finish reloading local accounts");
    return result;
}

// The cache time is read first, so that a load of the store in between is noticed next time.
LocalAccountHandler::Rights LocalAccountHandler::readRights() {
    Rights rights{.cacheTime = sam::GetCacheTime(), .assignments = {}};
    try {
        // Without assignments the result means "unknown", which differs from assignments that name
        // nobody. A failure below leaves it in the same state.
        if (!sam::Enabled()) return rights;
        const bool outOfDate = sam::cacheMayBeOutOfDate();
        auto& found = rights.assignments.emplace(GetAssignmentsForLocal(sam::Roles::visibleOnly));
        // The profiles are read afresh, and a new profile's role may not have been loaded yet.
        found.mayBeIncomplete |= outOfDate;
        LOG(logger, DEBUG,
            "Get Assignments for local accounts: groupRA.size()=%zu, userRA.size()=%zu, "
            "uidRA.size()=%zu, allLocals=%d",
            found.groups.size(), found.users.size(), found.uids.size(), found.allUsers);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Failed to get role assignments for local accounts: %s", e.what());
    }
    return rights;
}

LocalAccountHandler::Result LocalAccountHandler::manageAccounts(bool force, StrictMode strict,
                                                                UserChanges& changes) {
    const Rights rights = readRights();
    const ZoneProfiles profiles = populateLocalAccounts(force);
    // Missing rights count as a failed source only if the user profiles are complete.
    // `scheduleRetry` uses this to tell whether an incomplete result is worth another try.
    m_sourceFailed = profiles.failed || (profiles.users.complete && !rights.assignments);
    if (profiles.changed || m_written != rights) m_written.reset();

    if (!accountFilesExist()) return Result::failed;
    // The locks are held until the function returns. They are taken before the files are read, so
    // that the update isn't based on content that another lock holder has since replaced.
    AccountFileLockSet locks;
    if (!locks.acquireAll()) return Result::locked;
    try {
        const LocalAccountFiles files(Shadow{m_shadowExists});
        // The accounts are published even if no file needs a rewrite, so that the getters see the
        // new state.
        m_zone.set(selectZoneAccounts(profiles, rights.assignments, files));
        const auto zone = m_zone.get();
        const Result result =
            zone->complete && !zone->hasRefusedProfile ? Result::done : Result::incomplete;
        if (m_written) {
            LOG(logger, DEBUG,
                "Detected no change to XR and zone-managed local accounts, will not update local "
                "system files.");
            return result;
        }
        if (!zone->complete)
            LOG(logger, WARN, "The zone's local accounts are not fully known, none is removed");
        else if (zone->hasRefusedProfile && (strict.users || strict.groups))
            LOG(logger, WARN, "Strict mode removes no account while a profile is refused");
        UpdateOutcome outcome = updateLocalFiles(files, *zone, strict);
        // The changes are handed over before the failure check, so that the caller can report
        // those made before an error.
        changes = std::move(outcome.changes);
        if (outcome.failed) return Result::failed;
        // `m_written` is still empty here, so the next reload writes again instead of taking the
        // files for up to date.
        if (result == Result::incomplete) return result;
    } catch (const SystemException& e) {
        LOG(logger, ERROR, "Failed to read the local account files: %s", e.what());
        return Result::failed;
    }
    m_written = rights;
    return Result::done;
}

bool LocalAccountHandler::accountFilesExist() {
    // A shadow file that has vanished is an error, or else passwords would go into /etc/passwd.
    m_shadowExists = m_shadowExists || exists(SHADOW_PATH);
    // Without a shadow file the third place repeats the passwd path, which only checks that file
    // twice.
    for (const char* path : {GROUP_PATH, PASSWD_PATH, m_shadowExists ? SHADOW_PATH : PASSWD_PATH}) {
        if (exists(path)) continue;
        LOG(logger, ERROR,
            "The must present local system file %s does not exist. Please fix the issue and run "
            "\"hostward -R -f\" to try to update the local system file again",
            path);
        return false;
    }
    return true;
}

void LocalAccountHandler::scheduleRetry(Result result) {
    // An incomplete result whose sources could be read would come out the same on a retry, so it
    // waits for the next regular reload.
    if (result == Result::done || (result == Result::incomplete && !m_sourceFailed)) {
        m_failures = 0;
        return;
    }
    // The lower limit of one second keeps a configured 0 from making the retries run without a
    // pause.
    const int64_t interval = std::max<int64_t>(
        Props().getTime(PN::QUORAD_LOCAL_ACCOUNT_UPDATE_INTERVAL, 's', DEFAULT_RETRY_SECONDS), 1);
    // With the default of 5 seconds, failures in a row wait 5, 10, 20 seconds and so on, up to 5
    // << 7 = 640. A held lock isn't counted as a failure and waits the plain interval.
    const int doublings = result == Result::locked ? 0 : std::min(m_failures++, MOST_DOUBLINGS);
    const bool posted = postEvent(
        "LocalAcctsUpdate2Files", std::chrono::seconds(interval << doublings),
        [] { instance().reload(); }, true, false, PN::BG_SECOND);
    if (!posted)
        LOG(logger, WARN, "The local account files are not up to date, and no retry can be queued");
    else if (result == Result::locked)
        LOG(logger, INFO, "Failed to acquire lock to update local files, will retry in background");
    else
        LOG(logger, DEBUG, "Posted reloading local accounts task to runQueue.");
}

std::shared_ptr<const AccountMaps> LocalAccountHandler::getLocalAccounts() {
    // The stamps are taken before the files are read. If a file changes in between, the next call
    // finds a different stamp and reads again.
    const std::vector stamps{stampOf(PASSWD_PATH), stampOf(SHADOW_PATH), stampOf(GROUP_PATH)};
    const auto zone = m_zone.get();
    auto maps = m_maps.get();
    if (!maps || maps->stamps != stamps || maps->zone != zone) {
        // A process that may not read the shadow file falls back to the password fields of the
        // passwd file instead of failing.
        const LocalAccountFiles files(Shadow{access(SHADOW_PATH, R_OK) == 0});
        m_maps.set({stamps, zone, AccountMaps(files, zone ? *zone : ZoneAccounts())});
        maps = m_maps.get();
    }
    // The returned pointer refers to the accounts but shares ownership of the whole snapshot, so
    // it stays valid after a newer one replaces it.
    return {maps, &maps->accounts};
}

std::shared_ptr<const ZoneAccounts> LocalAccountHandler::getManagedAccounts() {
    // Reloads only if nothing has been published yet. The result is ignored, since a reload that
    // fails later may already have published the accounts.
    if (!m_zone.get()) reload();
    if (auto zone = m_zone.get()) return zone;
    throw TryAgainException("The local account files could not be read");
}

}  // namespace zorv
