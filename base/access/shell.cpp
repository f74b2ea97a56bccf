#include "base/access/shell.h"

#include "base/access/pam_lists.h"
#include "base/access/user_access.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/thread_work.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/rights/rights.h"
#include "base/users/account_state.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"
#include "base/users/user_helper.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// A decision that was made without the data it needs is kept only for the refresh age.
void decideAgainSoon(const ADObject& user) {
    expireNoLaterThan(user, wallSeconds() + UserObjectHelper::instance().getRefreshAge());
}

// Lets the cached user expire when one of the user's roles next begins or ends.
void expireWhenRolesChange(const ADObject& user) {
    const int64_t cutoff = sam::NextCutoff(user);
    if (cutoff == 0) return;
    LOG(logger, DEBUG, "setting user %s XR expire time to: %ld", getUnixName(user).c_str(), cutoff);
    expireNoLaterThan(user, cutoff);
}

// A role that gives login rights may begin before the cached user would expire.
bool lacksLoginRights(const ADObject& user) {
    if (hasLoginRights(user)) return false;
    try {
        if (zoneKind() == ZoneKind::hierarchical) expireWhenRolesChange(user);
    } catch (const ZORVException&) {
        decideAgainSoon(user);
    }
    return true;
}

bool refusedByPamLists(const ADObject& user) {
    if (!Props().getBool(PN::PAM_DENY_CHANGE_SHELL, true)) return false;
    const std::optional<bool> allowed = askPamLists(user);
    if (!allowed) decideAgainSoon(user);
    if (allowed.value_or(false)) return false;
    LOG(logger, TRACE, "Login was disabled via pam%s ", getUnixName(user).c_str());
    // This refusal doesn't follow from the user's roles, so no renewal of the decision is awaited.
    user.erase(SCHEDULED_REFRESH_ATTRIBUTE);
    user[PN::ZORV_SHELLENABLED] = false;
    user[PN::ZORV_SYSRIGHTS] = 0;
    user[PN::ZORV_ZONEVISIBLE] = ZONE_VISIBLE;
    return true;
}

// Whether the user's roles ask for the restricted shell. When they can't be asked, the last
// decision stands, and without one the answer is yes.
bool needsRestrictedShell(const ADObject& user) {
    try {
        if (!sam::Enabled()) {
            LOG(logger, DEBUG,
                "Permora is not enabled, skipping check if user %s is forced into restricted "
                "environment",
                getUnixName(user).c_str());
            return false;
        }
        LOG(logger, DEBUG,
            "checking whether user %s (shell: %s) is forced into restricted environment via "
            "Permora",
            getUnixName(user).c_str(), user.getString(PN::ZORV_LOGINSHELL).c_str());
        const bool sandboxed = sam::IsSandBoxed(user, rightsAnswer());
        LOG(logger, DEBUG, "user %s %sforced into restricted environment",
            getUnixName(user).c_str(), sandboxed ? "" : "is not ");
        expireWhenRolesChange(user);
        return sandboxed;
    } catch (const std::exception& error) {
        LOG(logger, ERROR, "Exception from Permora for user %s: %s", getUnixName(user).c_str(),
            error.what());
        decideAgainSoon(user);
        return user.getBool(SANDBOXED_ATTRIBUTE, true);
    }
}

void applyRestriction(const ADObject& user, bool restricted) {
    const std::string shell = user.getString(PN::ZORV_LOGINSHELL);
    if (restricted && shell != RESTRICTED_SHELL) {
        LOG(logger, DEBUG, "changing shell to %s", RESTRICTED_SHELL);
        user[PN::ZORV_USERREALSHELL] = shell;
        user[PN::ZORV_LOGINSHELL] = RESTRICTED_SHELL;
    } else if (!restricted && user.attributeExists(PN::ZORV_USERREALSHELL, true)) {
        const std::string realShell = user.getString(PN::ZORV_USERREALSHELL);
        if (shell == RESTRICTED_SHELL) {
            LOG(logger, DEBUG, "changing shell back to %s", realShell.c_str());
            user[PN::ZORV_LOGINSHELL] = realShell;
        }
        user.erase(PN::ZORV_USERREALSHELL);
    }
    if (user.getBool(SANDBOXED_ATTRIBUTE, restricted) != restricted) postReconfigSystemServices();
    user[SANDBOXED_ATTRIBUTE] = restricted;
}

void setShellImpl(const ADObject& user, CacheOps ops) {
    if (!user.attributeExists(PN::ZORV_UNIXNAME, true)) return;
    if (!isUserVisible(user, ops)) {
        LOG(logger, DEBUG, "User(%s) is not visible, erase unixname, uid and gid.",
            user.dn().c_str());
        stripUnixIdentity(user);
        return;
    }
    if (lacksLoginRights(user) || refusedByPamLists(user)) {
        user[PN::ZORV_LOGINSHELL] = noLoginShell();
        return;
    }
    if (!user.attributeExists(PN::ZORV_LOGINSHELL, true))
        user[PN::ZORV_LOGINSHELL] = noLoginShell();
    applyRestriction(user, needsRestrictedShell(user));
}

}  // namespace

void setShell(const ADObject& user, CacheOps ops) {
    if (threadWork().setShellInProgress) {
        LOG(logger, DEBUG, "setShell is in progress. Skipping further call to setShell");
        return;
    }
    // A bulk fill decides no access, and a missing decision would pass for "no login rights".
    if (threadWork().bulkFillInProgress && !hasAccessDecision(user)) {
        user[PN::ZORV_PARTIALUSERINFO] = true;
        return;
    }
    const ScopedThreadFlag inProgress(threadWork().setShellInProgress);
    setShellImpl(user, ops);
    user.erase(PN::ZORV_PARTIALUSERINFO);
}

}  // namespace zorv
