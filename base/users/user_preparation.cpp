// How a user that was just read from the directory gets ready for the cache.
#include "base/cache/zorv_cache.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/slots.h"
#include "base/directory/thread_work.h"
#include "base/domains/name_parsing.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/user_names.h"
#include "base/tickets/saved_ticket.h"
#include "base/users/account_state.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"
#include "base/users/password_data.h"
#include "base/users/password_times.h"
#include "base/users/user_helper.h"
#include "base/zones/hierarchy.h"
#include "base/zones/name_policy.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// An unchanged user arrives with all attributes of its cached copy. These are worked out anew.
constexpr std::string_view DERIVED[] = {PN::ZORV_SHELLENABLED,
                                        PN::ZORV_OBJECTEXPIRETIME,
                                        SHELL_EXPIRE_TIME_ATTRIBUTE,
                                        REFUSING_LISTS_ATTRIBUTE,
                                        PN::ZORV_GECOS,
                                        PN::ZORV_SHADOWLASTCHANGE,
                                        PN::ZORV_USERPASSWORD,
                                        PN::ZORV_PWAGEMAX,
                                        PN::ZORV_PWAGEMIN,
                                        PN::ZORV_LOCKOUTCOUNT,
                                        PN::ZORV_LOCKOUTDURATION};

// The following lists name the attributes that a fresh copy takes over from the cached copy.
constexpr std::string_view LAST_DECISION[] = {
    PN::ZORV_SYSRIGHTS,         PN::ZORV_SYSRIGHTSFROMUSERGROUPS, PN::ZORV_SYSRIGHTSACQUIRED,
    PN::ZORV_ZONEVISIBLE,       PN::ZORV_USERREALSHELL,           SANDBOXED_ATTRIBUTE,
    SCHEDULED_REFRESH_ATTRIBUTE};
constexpr std::string_view LOGON_DATA[] = {PN::AD_PWDLASTSET, PN::ZORV_USERSALT};
constexpr std::string_view PREFERENCES[] = {PN::ZORV_PWSYNC, PN::ZORV_PREFERADLOGIN};
// A placeholder user has no directory object from which these could be read again.
constexpr std::string_view PASSWORD_TIMES[] = {PN::ZORV_MAXPWDAGE, PN::ZORV_MAXPWDAGEDISPLAY,
                                               PN::ZORV_MINPWDAGE};
constexpr std::string_view UNIX_GROUPS[] = {PN::ZORV_PRIMARYGROUP, PN::ZORV_REQUIREDGROUPS,
                                            PN::ZORV_REQUIREDGIDS, PN::ZORV_UNIXGROUPS,
                                            PN::ZORV_UNIXGIDS,     PN::ZORV_UNIXMEMBERSHIPACQUIRED};

void preserveGroupsAttr(const ADObject& fresh, const ADObject& previous, CacheOps ops) {
    copyAttrsIfAbsent(fresh, previous, SMARTCARD_GROUPS);
    // The zone's checks may have fetched the groups a moment ago.
    if (fresh.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0) >
        previous.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0))
        return;
    copyAttrsIfAbsent(fresh, previous, DIRECTORY_GROUPS);
    copyAttrsIfAbsent(fresh, previous, UNIX_GROUPS);
    if (msPamPrivEscalationFeatureEnabled())
        copyAttrsIfAbsent(fresh, previous, TIME_LIMITED_GROUPS);
    if (isMembershipUpdated(previous, ops)) return;
    fresh[PN::ZORV_UPDATEMEMBERSHIPNEEDED] = true;
    LOG(logger, DEBUG,
        "Cached obj for %s has expired, set flag to force update of user's group membership.",
        fresh.getString(PN::AD_CN).c_str());
}

// Copies the attributes in `lists` from another copy of the same account, unless `user` has newer
// ones. `timeOf` returns the time from which a copy has them.
template <class TimeOf>
void takeUnlessOlder(const ADObject& user, const ADObject& other, TimeOf timeOf,
                     std::initializer_list<std::span<const std::string_view>> lists) {
    const time_t current = timeOf(user), others = timeOf(other);
    if (others < current) return;
    for (const auto names : lists) {
        if (others > current) eraseAttrs(user, names);
        copyAttrsIfAbsent(user, other, names);
    }
}

void fillGecos(const ADObject& user) {
    for (const std::string& source : {gecosAttribute(), std::string(PN::AD_DISPLAYNAME),
                                      std::string(PN::AD_CN), std::string(PN::AD_SAMACCOUNTNAME)})
        if (!user.hasValue(PN::ZORV_GECOS)) user[PN::ZORV_GECOS] = user.getString(source);
}

void genNtlmName(const ADObject& user) {
    if (user.hasValue(PN::ZORV_NTLMNAME)) return;
    const std::string principal = user.getString(PN::ZORV_USERPRINCIPALNAME);
    const std::optional<SplitName> parts = splitUpn(principal, Blocking::refuse);
    if (!parts) {
        LOG(logger, DEBUG, "UPN has unknown domain=%s", principal.c_str());
        return;
    }
    const std::string ntlmDomain = ntlmDomainMap().getNtlmDomain(parts->domain);
    if (ntlmDomain.empty()) {
        LOG(logger, DEBUG, "User's NTLM domain name unknown: UPN=%s Domain=%s", principal.c_str(),
            parts->domain.c_str());
        return;
    }
    user[PN::ZORV_NTLMNAME] =
        ntlmDomain + getNtlmSeparator() + user.getString(PN::AD_SAMACCOUNTNAME);
}

void fillNames(ADObject& user) {
    if (!user.hasValue(PN::ZORV_USERPRINCIPALNAME))
        user[PN::ZORV_USERPRINCIPALNAME] = getKerberosName("", user);
    genNtlmName(user);
}

void fillPasswordSync(const ADObject& user) {
    if (user.hasValue(PN::ZORV_PWSYNC)) return;
    const bool inZone = user.hasValue(PN::ZORV_UNIXNAME);
    choosePasswordSync(
        user, inZone ? getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->fetchOwnZoneObject()
                     : ADObject(nullptr));
}

// When the shell can't be decided now, the user is marked as partial, and the cache has the shell
// decided before it serves the user.
void decideShell(const ADObject& user, CacheOps ops) {
    if (threadWork().defersShells())
        user[PN::ZORV_PARTIALUSERINFO] = true;
    else
        setShellSlot()(user, ops);
}

}  // namespace

void UserObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    if (fresh.isNegative()) return;
    const bool replaces = isUsable(previous);
    LOG(logger, DEBUG, "prepare %s, cacheOps %x, new usn %s, old usn %s", fresh.dn().c_str(),
        bitsOf(ops), fresh.getString(PN::AD_USNCHANGED).c_str(),
        replaces ? previous.getString(PN::AD_USNCHANGED).c_str() : "none");

    eraseAttrs(fresh, DERIVED);
    if (replaces) {
        // The zone's checks fall back on the last decision when they can't make a new one, and go
        // by the groups that the last logon brought.
        copyAttrsIfAbsent(fresh, previous, LAST_DECISION);
        preserveGroupsAttr(fresh, previous, ops);
    }
    extendAs(ExtType::user, fresh, ops);
    if (!fresh.hasValue(PN::AD_SAMACCOUNTNAME)) {
        LOG(logger, DEBUG, "user %s has no AD_USERNAME.", fresh.dn().c_str());
        attributeSanityCheck(fresh);
        return;
    }

    fillGecos(fresh);
    attributeSanityCheck(fresh);
    fillNames(fresh);
    fillPasswordSync(fresh);
    if (replaces) {
        preserveLocalAttrs(fresh, previous, ops);
        copyAttrsIfAbsent(fresh, previous, PREFERENCES);
        if (fresh.hasValue(PN::ZORV_FAKEOBJECT)) copyAttrsIfAbsent(fresh, previous, PASSWORD_TIMES);
    }
    preparePasswordTimes(fresh);
    if (fresh.hasValue(PN::ZORV_UNIXNAME)) decideShell(fresh, ops);
    fresh.setIndexed(replaces && previous.isIndexed() && !indexChanged(previous, fresh));
}

void UserObjectHelper::preserveLocalAttrs(const ADObject& fresh, const ADObject& previous,
                                          CacheOps ops) {
    if (!isUsable(previous)) return;
    if (previous.hasValue(PN::ZORV_ALTKEY)) {
        // A further Unix identity was made from the account's own copy. The only news in it is what
        // logons under that identity have brought.
        const auto timeIn = [](const char* name) {
            return [name](const ADObject& user) { return user.getUnixTime(name, 0); };
        };
        takeUnlessOlder(fresh, previous, timeIn(PN::ZORV_HASHTIMESTAMP), {PASSWORD_VERIFIER});
        takeUnlessOlder(fresh, previous, groupsRead,
                        {DIRECTORY_GROUPS, SMARTCARD_GROUPS, TIME_LIMITED_GROUPS});
        if (cacheKey(fresh) == cacheKey(previous))
            takeUnlessOlder(fresh, previous, timeIn(PN::ZORV_UNIXMEMBERSHIPACQUIRED),
                            {UNIX_GROUPS});
        return;
    }
    copyAttrsIfAbsent(fresh, previous, PASSWORD_VERIFIER);
    if (!fresh.getCache()) {
        copyAttrsIfAbsent(fresh, previous, SAVED_TICKET);
        copyAttrsIfAbsent(fresh, previous, LOGON_DATA);
    }
    preserveGroupsAttr(fresh, previous, ops);
}

}  // namespace zorv
