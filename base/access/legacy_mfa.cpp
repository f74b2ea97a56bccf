/*
 * Compares a user's directory names and group SIDs with configured lists, to decide whether
 * multi-factor authentication is required or the user is on the rescue list. Both decisions refuse
 * a hierarchical zone first. The check for required users turns whatever it can't determine into a
 * yes. Apart from these checks, a background job looks up the listed groups; each run queues the
 * next one itself.
 */
#include "base/access/legacy_mfa.h"

#include <algorithm>

#include "base/domains/ad_names.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/membership/user_groups.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.legacyzone.mfa");

constexpr std::chrono::minutes DEFAULT_FETCH_INTERVAL(30);

bool formMatches(const ADNameForm& form, const ADObject& user) {
    switch (form.type) {
        // Both parts have to match. The domain comes from the user's DN, so an account of the same
        // name in another domain is not taken for this user.
        case NameType::ntlm:
        case NameType::samDom:
            return equalNoCase(form.domain, DN::domainFromDN(user.dn())) &&
                   equalNoCase(form.name, user.getString(PN::AD_SAMACCOUNTNAME));
        case NameType::sam:
            return equalNoCase(form.name, user.getString(PN::AD_SAMACCOUNTNAME));
        case NameType::upn:
            return equalNoCase(form.name, user.getString(PN::AD_USERPRINCIPALNAME));
        case NameType::canonical:
            return equalNoCase(form.name,
                               DN::unescapeCanonicalString(DN::canonicalFromDN(user.dn())));
        case NameType::fqdn:
            return equalNoCase(form.name, user.dn());
        case NameType::guid:
            return Guid::fromExtendedDN(form.name) == user.guid();
        case NameType::sid:
            // The first test keeps a user without a SID from equalling an entry that yields an
            // empty SID.
            return !user.sid().empty() && SID(form.name) == user.sid();
        default:
            return false;
    }
}

bool entryMatches(const std::string& entry, const ADObject& user) {
    const ADNames names(entry);
    // A blocked name counts as no match instead of an error, so the remaining entries of the list
    // are still tried.
    if (names.isBlocked()) {
        LOG(logger, DEBUG, "Name '%s' is from NTLM domain being blocked, skipping.", entry.c_str());
        return false;
    }
    return std::ranges::any_of(names.forms(),
                               [&](const ADNameForm& form) { return formMatches(form, user); });
}

bool isOnUserList(const ADObject& user, const ValueList& list) {
    // The wildcard is looked for first, so that "*" matches everybody without any entry being
    // parsed as a name. An empty list matches nobody.
    return listContains(list, "*", Case::exact) || IsObjectInList(user, list);
}

void requireLegacyZone() {
    if (zoneKind() == ZoneKind::hierarchical)
        throw SystemException("Next gen zone should not call into this function.");
}

// Also true when the user's groups are unknown or a listed group is missing.
bool mayBeInGroups(const ADObject& user, const ValueList& groups, CacheOps ops) {
    // Has to come before the tests below, which read what it stores in the user object.
    fetchGroups(user, ops);
    if (!groupsAreKnown(user)) {
        LOG(logger, DEBUG, "The groups of user %s are unknown, user requires MFA",
            getUnixName(user).c_str());
        return true;
    }
    // Groups that are known but empty differ from unknown ones. The answer is no before any listed
    // group is looked up, so a missing group doesn't force MFA on this user.
    if (!user.hasValue(PN::ZORV_GROUPSIDLIST)) {
        LOG(logger, DEBUG, "User %s has no group.", getUnixName(user).c_str());
        return false;
    }
    // Stops at the first group that gives true. With the list "a", "b" and no group "a", the
    // answer is true and "b" is not looked up.
    return std::ranges::any_of(groups, [&](const std::string& name) {
        const ADObject group = findGroupByADName(name);
        if (!isUsable(group)) {
            LOG(logger, DEBUG, "group '%s' not found, user %s requires MFA", name.c_str(),
                getUnixName(user).c_str());
            return true;
        }
        const std::string sid = group.sid().toMSString();
        if (!hasValue(user, PN::ZORV_GROUPSIDLIST, sid)) return false;
        LOG(logger, DEBUG, "User %s belong to MFA group sid %s", getUnixName(user).c_str(),
            sid.c_str());
        return true;
    });
}

bool isOnRequiredLists(const ADObject& user, CacheOps ops) {
    const auto users = Props().getTrustedValueList(PN::QUORAD_LEGACYZONE_MFA_REQUIRED_USERS);
    if (isOnUserList(user, *users)) {
        LOG(logger, DEBUG, "User %s is in MFA required user list", getUnixName(user).c_str());
        return true;
    }
    const auto groups = Props().getTrustedValueList(PN::QUORAD_LEGACYZONE_MFA_REQUIRED_GROUPS);
    // Without the test for an empty list, a user whose groups are unknown would need MFA although
    // no group is listed.
    return !groups->empty() && mayBeInGroups(user, *groups, ops);
}

// Queues a single run, not a repeating one, because `RefreshMfaGroups` calls this again with an
// interval that it has just read. A failure to queue is logged and doesn't reach the caller.
void scheduleMfaUpdate(std::chrono::seconds interval) {
    constexpr bool REPLACE_QUEUED = true;
    constexpr bool PERIODIC = false;
    try {
        if (postEvent("MfaUpdate", interval, RefreshMfaGroups, REPLACE_QUEUED, PERIODIC,
                      PN::BG_SECOND))
            LOG(logger, DEBUG, "Next MFA required groups update in %ld seconds.", interval.count());
    } catch (const std::exception& error) {
        LOG(logger, DEBUG, "Cannot schedule next MFA required groups update: %s", error.what());
    }
}

}  // namespace

bool IsObjectInList(const ADObject& user, const std::vector<std::string>& list) {
    const bool listed =
        std::ranges::any_of(list, [&](const auto& entry) { return entryMatches(entry, user); });
    LOG(logger, DEBUG, "isObjectInList: %s returns %s", user.dn().c_str(),
        listed ? "true" : "false");
    return listed;
}

bool IsMfaRequiredUser(const ADObject& user, CacheOps ops) {
    // Stays outside the try block, so that a call in the wrong kind of zone surfaces as an
    // exception and isn't answered with true.
    requireLegacyZone();
    LOG(logger, TRACE, "Check if user %s is in MFA required users/groups list",
        getUnixName(user).c_str());
    try {
        return isOnRequiredLists(user, ops);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "User %s requires MFA, since the lists cannot be checked: %s",
            getUnixName(user).c_str(), error.what());
        return true;
    }
}

bool IsMfaRescueUser(const ADObject& user) {
    requireLegacyZone();
    LOG(logger, TRACE, "Check if user %s is in MFA rescue users list", getUnixName(user).c_str());
    // An exception from reading the list passes to the caller; it is not turned into an answer as
    // in `IsMfaRequiredUser`.
    if (!isOnUserList(user, *Props().getValueList(PN::QUORAD_LEGACYZONE_MFA_RESCUE_USERS)))
        return false;
    LOG(logger, DEBUG, "User %s is in MFA rescue user list", getUnixName(user).c_str());
    return true;
}

void FetchMfaRequiredGroups() {
    LOG(logger, DEBUG, "Fetch MFA required groups for express, autozone, and classic zone.");
    const ValueListPtr groups = Props().getValueList(PN::QUORAD_LEGACYZONE_MFA_REQUIRED_GROUPS);
    for (const std::string& name : *groups) {
        // Caught for each group, so that one failing lookup doesn't keep the groups after it from
        // being refreshed.
        try {
            if (isUsable(findGroupByADName(name)))
                LOG(logger, DEBUG, "MFA required group '%s' refreshed", name.c_str());
            else
                LOG(logger, DEBUG, "group '%s' not found", name.c_str());
        } catch (const ZORVException& error) {
            LOG(logger, DEBUG, "Cannot find group '%s': %s", name.c_str(), error.what());
        }
    }
}

void RefreshMfaGroups() {
    if (zoneKind() == ZoneKind::hierarchical) {
        LOG(logger, DEBUG, "No need to fetch MFA groups for next gen zone.");
        return;
    }
    // The default is passed as the bare number 30 and gets its unit from 'm', so the letter and
    // the type of `DEFAULT_FETCH_INTERVAL` must change together.
    const std::chrono::seconds interval(Props().getTime(
        PN::QUORAD_LEGACYZONE_MFA_BACKGROUND_FETCH_INTERVAL, 'm', DEFAULT_FETCH_INTERVAL.count()));
    if (interval.count() == 0)
        LOG(logger, DEBUG, "Background fetching MFA groups is disabled.");
    else
        FetchMfaRequiredGroups();
    // An interval of 0 turns off the fetching but not the job, which runs again after 30 minutes
    // and so notices a changed setting. A setting of 10 minutes gives 600 seconds here. A negative
    // value also falls back to 30 minutes, but the groups are fetched.
    scheduleMfaUpdate(interval.count() > 0 ? interval : DEFAULT_FETCH_INTERVAL);
}

}  // namespace zorv
