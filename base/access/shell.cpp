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

// Lets the cached user expire at `time`. While the user can't be read again, the shell alone is
// then decided again.
void decideAgainAt(const ADObject& user, int64_t time) {
    expireNoLaterThan(user, time);
    const int64_t earlier = user.getUnixTime(SHELL_EXPIRE_TIME_ATTRIBUTE, 0);
    if (earlier == 0 || time < earlier) user[SHELL_EXPIRE_TIME_ATTRIBUTE] = time;
}

// A decision that was made without the data it needs is kept only for the refresh age.
void decideAgainSoon(const ADObject& user) {
    decideAgainAt(user, wallSeconds() + UserObjectHelper::instance().getRefreshAge());
}

// Lets the cached user expire when one of the user's roles next begins or ends.
void expireWhenRolesChange(const ADObject& user) {
    const int64_t cutoff = sam::NextCutoff(user);
    if (cutoff == 0) return;
    LOG(logger, DEBUG, "setting user %s XR expire time to: %ld", getUnixName(user).c_str(), cutoff);
    decideAgainAt(user, cutoff);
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
    const std::string lists = pamListsDigest();
    const std::optional<bool> allowed = askPamLists(user);
    if (!allowed) decideAgainSoon(user);
    if (allowed.value_or(false)) return false;
    LOG(logger, TRACE, "Login was disabled via pam%s ", getUnixName(user).c_str());
    // This refusal doesn't follow from the user's roles, so no renewal of the decision is awaited.
    user.erase(SCHEDULED_REFRESH_ATTRIBUTE);
    user[PN::ZORV_SHELLENABLED] = false;
    user[PN::ZORV_SYSRIGHTS] = 0;
    user[PN::ZORV_ZONEVISIBLE] = ZONE_VISIBLE;
    user[REFUSING_LISTS_ATTRIBUTE] = lists;
    return true;
}

// Gives the user back the rights that a refusal by the PAM lists took, so that all is decided anew.
void takeBackRefusal(const ADObject& user) {
    if (!user.hasValue(REFUSING_LISTS_ATTRIBUTE)) return;
    user.erase(REFUSING_LISTS_ATTRIBUTE);
    // The lists are asked only about users who have this.
    user[PN::ZORV_SHELLENABLED] = true;
    user.erase(PN::ZORV_SYSRIGHTSACQUIRED);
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

// Gives the user back the shell of the profile, from which each decision starts.
void restoreShell(const ADObject& user) {
    if (!user.hasValue(PN::ZORV_USERREALSHELL)) return;
    user[PN::ZORV_LOGINSHELL] = user.getString(PN::ZORV_USERREALSHELL);
    user.erase(PN::ZORV_USERREALSHELL);
}

// Keeps the shell of the profile, so that a later decision can restore it without the directory.
void replaceShell(const ADObject& user, const std::string& shell) {
    const std::string realShell = user.getString(PN::ZORV_LOGINSHELL);
    if (shell == realShell) return;
    LOG(logger, DEBUG, "changing shell to %s", shell.c_str());
    if (!realShell.empty()) user[PN::ZORV_USERREALSHELL] = realShell;
    user[PN::ZORV_LOGINSHELL] = shell;
}

void applyRestriction(const ADObject& user, bool restricted) {
    if (restricted) replaceShell(user, RESTRICTED_SHELL);
    if (user.getBool(SANDBOXED_ATTRIBUTE, restricted) != restricted) postReconfigSystemServices();
    user[SANDBOXED_ATTRIBUTE] = restricted;
}

void setShellImpl(const ADObject& user, CacheOps ops) {
    if (!user.hasValue(PN::ZORV_UNIXNAME)) return;
    takeBackRefusal(user);
    if (!isUserVisible(user, ops)) {
        LOG(logger, DEBUG, "User(%s) is not visible, erase unixname, uid and gid.",
            user.dn().c_str());
        stripUnixIdentity(user);
        return;
    }
    restoreShell(user);
    if (lacksLoginRights(user) || refusedByPamLists(user))
        return replaceShell(user, noLoginShell());
    if (!user.hasValue(PN::ZORV_LOGINSHELL)) user[PN::ZORV_LOGINSHELL] = noLoginShell();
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
