/*
 * Turns the difference between a user's two group lists into work on cached groups. A differing
 * SID is looked up in the cache alone, and a group found there is flushed, queued for a background
 * refresh or only reported back. The reports are gathered over the whole loop, so one call writes
 * the marker file at most once, after the last group.
 */
#include "base/membership/changed_groups.h"

#include <algorithm>
#include <iterator>

#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/membership/group_members.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user.groups");

bool flushesGroups() { return Props().getBool(PN::QUORAD_USER_FLUSH_CHANGED_PARENT_GROUPS, false); }

void scheduleRefresh(const ADObject& group) {
    const bool forceExpire =
        Props().getBool(PN::QUORAD_USER_TRIGGER_GROUP_REFRESH_FORCE_EXPIRE, true);
    // `forced` is set either way; the property only swaps the flags beside it.
    const CacheOps ops =
        (forceExpire ? refreshOps | CacheOps::keepYoung : defaultOps) | CacheOps::forced;
    scheduleMemberRefresh(group, ops);
    LOG(logger, DEBUG,
        "Group member has changed, schedule bg member refresh for group: %s cacheOps %x",
        group.toString().c_str(), bitsOf(ops));
}

// Returns true when the group gets no refresh, so that the authorization cache must be reloaded.
bool handleChanged(const SID& sid) {
    const ADObject group = find(sid, *getAllAttrs(), cacheOnlyOps);
    if (!isUsable(group) || group.category() != AD_GROUP_CATEGORY) return false;
    // Tested before the zone option, so flushing also covers groups without a Unix name.
    if (flushesGroups()) {
        dcCache().flush(group);
        LOG(logger, DEBUG, "Flushing stale cached group: %s", group.toString().c_str());
        return false;
    }
    if (Props().getBool(PN::QUORAD_USER_TRIGGER_GROUP_REFRESH_ONLY_ZONE_GROUPS, false) &&
        !group.hasValue(PN::ZORV_UNIXNAME)) {
        LOG(logger, DEBUG, "Group %s member has changed", group.toString().c_str());
        return true;
    }
    scheduleRefresh(group);
    return false;
}

}  // namespace

void ScheduleGroupMemberRefreshIfDifferent(const std::vector<std::string>& before,
                                           const std::vector<std::string>& now) {
    // Flushing goes ahead even when the refresh property is off.
    if (!flushesGroups() && !Props().getBool(PN::QUORAD_USER_TRIGGER_GROUP_REFRESH, true)) return;
    std::vector<std::string> changed;
    // Needs both lists in the same ascending order: {A, B} and {B, C} give A, which was left, and
    // C, which was joined.
    std::ranges::set_symmetric_difference(before, now, std::back_inserter(changed));

    bool needsMarker = false;
    for (const std::string& text : changed) {
        try {
            // `|=` does not short-circuit, so later groups are still handled once a marker is
            // needed.
            if (const SID sid(text); !sid.empty()) needsMarker |= handleChanged(sid);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Cannot refresh the members of %s: %s", text.c_str(), e.what());
        }
    }
    if (!needsMarker) return;
    LOG(logger, DEBUG, "Detected group member changes, create marker file");
    try {
        writeFile(RIGHTS_MARKER_FILE, "");
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Cannot create %s: %s", RIGHTS_MARKER_FILE, e.what());
    }
}

}  // namespace zorv
