#include "base/users/membership_state.h"

#include "base/directory/bindings.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/sid_domains.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/users/attributes.h"
#include "base/users/user_helper.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user.groups");

// Null when the groups are not expired.
const char* whyGroupsExpired(const ADObject& user, CacheOps ops) {
    const UserObjectHelper& helper = UserObjectHelper::instance();
    const int64_t expireAge =
        Props().getTime(PN::QUORAD_CACHE_EXPIRES_USER_MEMBERSHIP, 's', helper.getExpireAge());
    const time_t now = wallSeconds();
    const time_t acquired = user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0);
    if (expireAge < 0) return "caching disabled";
    if (acquired == 0) return "first time";
    if (has(ops, CacheOps::forced) && now - acquired > helper.getRefreshAge()) return "user forced";
    if (ObjectHelper::isFromFuture(acquired)) return "from the future";
    if (ObjectHelper::mustRefreshBasedOnTime(acquired)) return "purgell";
    if (now - acquired > expireAge) return "expired";
    const std::optional<int64_t> ticketEnd = getInt64(user, PN::ZORV_MSPAMTGTEXPIRETIME);
    return ticketEnd && now >= *ticketEnd ? "MS PAM membership expired" : nullptr;
}

// Null when the groups can be used.
const char* whyMembershipIsOutdated(const ADObject& user, CacheOps ops) {
    if (user.category().empty()) return "Partial object found";
    if (!user.hasValue(PN::ZORV_GROUPSIDLIST)) return "Groups not present";
    if (user.getBool(PN::ZORV_UPDATEMEMBERSHIPNEEDED, false)) return "Deferred Update";
    return expiredGroup(user, ops) ? "Groups expired" : nullptr;
}

}  // namespace

bool expiredGroup(const ADObject& user, CacheOps ops) {
    if (!isConnected()) {
        LOG(logger, DEBUG, "Expired members: connection is not healthy");
        return false;
    }
    const char* reason = whyGroupsExpired(user, ops);
    if (reason)
        LOG(logger, DEBUG, "Expired members: %s (user:%s)", reason,
            user.getString(PN::ZORV_DN).c_str());
    return reason != nullptr;
}

bool isMembershipUpdated(const ADObject& user, CacheOps ops) {
    const char* reason = whyMembershipIsOutdated(user, ops);
    LOG(logger, DEBUG, "Membership Update: %s: %s", reason ? reason : "Up-to-date",
        user.getString(PN::ZORV_DN).c_str());
    return reason == nullptr;
}

void markDecisionAsProvisional(const ADObject& user) {
    user[SCHEDULED_REFRESH_ATTRIBUTE] = wallSeconds();
}

bool isProvisionalDecisionOutdated(const ADObject& user) {
    const time_t decided = user.getUnixTime(SCHEDULED_REFRESH_ATTRIBUTE, 0);
    if (decided == 0 || decided <= user.getUnixTime(PN::ZORV_SYSRIGHTSACQUIRED, 0)) return false;
    return wallSeconds() - decided >= UserObjectHelper::instance().getRefreshAge() ||
           ObjectHelper::isFromFuture(decided);
}

void markMembershipAcquired(const ADObject& user) {
    sortUniqueValues(user, PN::ZORV_GROUPSIDLIST);
    user[PN::ZORV_MEMBERSHIPACQUIRED] = wallSeconds();
    user[PN::ZORV_UPDATEMEMBERSHIPNEEDED] = false;
    user.erase(KNOWN_GROUPS_ACQUIRED);
}

bool usePacForMembership(const ADObject& user) {
    if (msPamPrivEscalationFeatureEnabled()) return true;
    if (!Props().getBool(PN::QUORAD_USE_PAC, true)) return false;
    // A PAC leaves out the built-in groups, but is all that can be had of a user whose domain
    // doesn't trust ours.
    return !Props().getBool(PN::QUORAD_GET_BUILTIN_MEMBERSHIP,
                            defaults::QUORAD_GET_BUILTIN_MEMBERSHIP) ||
           user.category() == PN::AD_FOREIGN_SECURITY_PRINCIPAL || isOutBoundTrust(user, true);
}

}  // namespace zorv
