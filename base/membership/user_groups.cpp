#include "base/membership/user_groups.h"

#include <algorithm>
#include <optional>

#include "base/directory/caches.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/outages.h"
#include "base/directory/sid_domains.h"
#include "base/directory/thread_work.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"
#include "base/membership/changed_groups.h"
#include "base/membership/group_walk.h"
#include "base/membership/pac_groups.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user.groups");

using Texts = std::vector<std::string>;

bool isFormerSid(const ADObject& user, const SID& sid) {
    return std::ranges::any_of(user[PN::AD_SIDHISTORY],
                               [&](const std::string& former) { return SID(former) == sid; });
}

// The controller computes these attributes at each request. They never enter the user's object.
Texts readSids(const ADObject& user, const char* attribute) {
    ADObject reader = user.copy({});
    getBinding(DN::domainFromDN(user.dn()))
        ->getAttributeValues(reader, attribute, ExtendedDN::strip,
                             CacheOps::read | CacheOps::revalidate);
    Texts sids;
    for (const std::string& value : reader[attribute])
        if (const SID sid(value); !sid.empty()) sids.push_back(sid.toMSString());
    return sids;
}

struct TokenGroups {
    Texts sids{};
    // Whether the joined domain's domain-local groups are among them.
    bool hasLocalGroups = false;
    // Whether they are the last known ones of a forest that is down.
    bool areOld = false;
};

TokenGroups readTokenGroups(const ADObject& user, bool withBuiltin) {
    const std::string dn = user.dn();
    const bool sameDomain = DN::domainFromDN(dn) == joinedDomainName();
    if (withBuiltin || sameDomain) {
        LOG(logger, DEBUG, "Getting groups for %s from tokenGroups", dn.c_str());
        Texts sids = readSids(user, PN::AD_TOKENGROUPS);
        if (!sids.empty()) return {std::move(sids), sameDomain};
        LOG(logger, DEBUG, "Cannot read tokenGroups for %s. Trying tokenGroups GAU", dn.c_str());
    }
    LOG(logger, DEBUG, "Getting groups for %s from tokenGroups GAU", dn.c_str());
    return {readSids(user, PN::AD_TOKENGROUPSGLOBALANDUNIVERSAL)};
}

// Removes groups of our own forest that only a controller of the user's forest puts the user into.
// Our own directory tells in which of our groups such a user is.
void dropForgedGroups(const ADObject& user, Texts& sids) {
    const std::string domain = DN::domainFromDN(user.dn());
    if (std::erase_if(sids, [&](auto& sid) { return isForgedSid(SID(sid), domain); }) > 0)
        LOG(logger, WARN, "Ignoring groups of our own forest that %s claims for %s", domain.c_str(),
            user.dn().c_str());
}

// Returns no SIDs when token groups are switched off or the controller doesn't give them. Throws
// when no controller answers, since a walk would then find only some of a foreign user's groups,
// and when the user has been deleted, since a walk would still find the primary group.
TokenGroups tokenGroupsOf(const ADObject& user) {
    const bool useTokenGroups = Props().getBool(PN::QUORAD_USE_TOKENGROUPS, true) &&
                                !isOutBoundTrust(DN::domainFromDN(user.dn()), false) &&
                                !DN::isFakeObjDN(user.dn());
    const bool withBuiltin = Props().getBool(PN::QUORAD_GET_BUILTIN_MEMBERSHIP,
                                             defaults::QUORAD_GET_BUILTIN_MEMBERSHIP) &&
                             user.category() != PN::AD_FOREIGN_SECURITY_PRINCIPAL;
    LOG(logger, DEBUG, "fetchGroups useTokenGroups=%d, builtinGroups=%d", useTokenGroups,
        withBuiltin);
    if (!useTokenGroups) return {};
    try {
        TokenGroups groups = readTokenGroups(user, withBuiltin);
        // The built-in groups of another domain have the SIDs of ours.
        if (!withBuiltin || DN::domainFromDN(user.dn()) != joinedDomainName())
            std::erase_if(groups.sids, [](const auto& sid) { return SID(sid).isWellKnown(); });
        fixGroupList(user, groups.sids);
        dropForgedGroups(user, groups.sids);
        return groups;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Could not get tokenGroup attribute: %s", e.what());
        // Without a ticket, as when a trust is broken, the controller wasn't even asked.
        if (isConnectionFailure(e) || dynamic_cast<const KerberosException*>(&e) ||
            dynamic_cast<const LDAPNoSuchObjectException*>(&e))
            throw;
        return {};
    }
}

// Returns the groups outside the joined domain that the user is known to be in.
Texts knownForeignGroups(const ADObject& user) {
    const SID ours = requireJoinedDomain()->domainSid;
    Texts sids = getValues(user, PN::ZORV_GROUPSIDLIST);
    std::erase_if(sids, [&](const std::string& sid) { return SID(sid).domainSID() == ours; });
    return sids;
}

// While the forest of a foreign user is down, its last answer stands. The joined domain can still
// say which of its own groups contain the user, and may have removed the user from them.
TokenGroups currentOrKnownTokenGroups(const ADObject& user, bool isForeignUser) {
    const bool mayKeep = isForeignUser && hasGroupList(user);
    try {
        TokenGroups groups = tokenGroupsOf(user);
        if (!groups.sids.empty() || !mayKeep) return groups;
        // Behind a one-way trust, only a logon tells the foreign groups. They stand until the next.
        if (isOutBoundTrust(user, true)) return {.sids = knownForeignGroups(user)};
        // Without token groups, only the KDC could have told the foreign ones.
        if (!isKdcSilent(DN::domainFromDN(user.dn()))) return groups;
        LOG(logger, INFO, "Keeping the foreign groups of %s: no KDC answers", user.dn().c_str());
    } catch (const ZORVException& e) {
        if (!mayKeep || !isOtherDomainsFailure(e)) throw;
        LOG(logger, INFO, "Keeping the foreign groups of %s: %s", user.dn().c_str(), e.what());
    }
    return {.sids = knownForeignGroups(user), .areOld = true};
}

bool searchGroups(const ADObject& user, GroupWalk& walk) {
    const TokenGroups token = currentOrKnownTokenGroups(user, walk.isForeignUser());
    walk.add(token.sids);
    if (token.sids.empty()) {
        LOG(logger, DEBUG, "Getting groups for %s by walking group hierarchy", user.dn().c_str());
        walk.findAllGroups();
    } else if (walk.isForeignUser()) {
        LOG(logger, DEBUG, "Getting groups for foreign user %s", user.dn().c_str());
        walk.findAllGroupsForForeignUser();
    } else if (!token.hasLocalGroups) {
        LOG(logger, DEBUG, "get Domain Local groups for %s", user.dn().c_str());
        walk.findDomainLocalGroups();
    }
    return token.areOld;
}

// Behind a one-way trust, only a logon tells the foreign groups, and it may have done so during the
// search. Then gives the user the groups of that logon, which the former ones must not replace.
bool takeGroupsOfLaterLogon(const ADObject& user) {
    if (!isOutBoundTrust(user, true)) return false;
    const ADObject cached = dcCache().fetch(cacheKey(user));
    if (!isUsable(cached) || groupsRead(cached) <= groupsRead(user)) return false;
    for (const char* name :
         {PN::ZORV_GROUPSIDLIST, PN::ZORV_MEMBERSHIPACQUIRED, PN::ZORV_UPDATEMEMBERSHIPNEEDED})
        user[name] = cached[name];
    return true;
}

// Returns whether the user has a new list. Otherwise the user has the last one that is known.
bool takeGroupsFromDirectory(const ADObject& user, CacheOps ops) {
    GroupWalk walk(user, ops);
    bool areOld = false;
    try {
        areOld = searchGroups(user, walk);
        // If the controller was lost meanwhile, remembered searches of any age have answered.
        dcBinding()->unexpectedDisconnectCheck();
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "findAllGroups failed for %s, reason: %s", user.dn().c_str(), e.what());
        return false;
    }
    if (takeGroupsOfLaterLogon(user)) return false;
    if (!areOld)
        user.erase(KNOWN_GROUPS_ACQUIRED);
    else if (!user.hasValue(KNOWN_GROUPS_ACQUIRED))
        user[KNOWN_GROUPS_ACQUIRED] = user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0);
    user[PN::ZORV_GROUPSIDLIST] = Texts(walk.groups().begin(), walk.groups().end());
    if (walk.unknownSids().empty())
        user.erase(PN::ZORV_UNKNOWNSIDLIST);
    else
        user[PN::ZORV_UNKNOWNSIDLIST] = Texts(walk.unknownSids().begin(), walk.unknownSids().end());
    user.erase(PN::ZORV_MSPAMTGTEXPIRETIME);
    user.erase(PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME);
    user.erase(PN::ZORV_GROUPSIDLISTPKINIT);
    return true;
}

// Tries the sources in the order of their cost. Returns whether the user has a new list.
bool takeNewGroups(const ADObject& user, CacheOps ops) {
    const TgtGroups fromTgt = GetTGTPACGroups(user, ops);
    if (fromTgt == TgtGroups::stillValid) return false;
    if (fromTgt == TgtGroups::none && !GetS4UGroups(user, ops))
        return takeGroupsFromDirectory(user, ops);
    user.erase(PN::ZORV_UNKNOWNSIDLIST);
    return true;
}

void completeGroups(const ADObject& user, CacheOps ops) {
    Texts sids = user[PN::ZORV_GROUPSIDLIST].getValues();
    LOG(logger, DEBUG, "%s is a member of %zu groups", user.dn().c_str(), sids.size());
    if (fixGroupList(user, sids)) user[PN::ZORV_GROUPSIDLIST] = std::move(sids);
    const time_t known = user.getUnixTime(KNOWN_GROUPS_ACQUIRED, 0);
    markMembershipAcquired(user);
    if (known != 0) user[KNOWN_GROUPS_ACQUIRED] = known;
    if (!has(ops, CacheOps::store)) return;
    dcCache().storeUpdateAttrs(
        user,
        {PN::ZORV_MEMBERSHIPACQUIRED, PN::ZORV_UPDATEMEMBERSHIPNEEDED, PN::ZORV_GROUPSIDLIST,
         KNOWN_GROUPS_ACQUIRED, PN::ZORV_MSPAMTGTEXPIRETIME, PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME,
         PN::ZORV_GROUPSIDLISTPKINIT},
        ZorvCache::Indexes::keep);
}

bool usersHaveGroups() {
    return Props().getBool(PN::QUORAD_GET_GROUP_MEMBERSHIP, defaults::QUORAD_GET_GROUP_MEMBERSHIP);
}

}  // namespace

void fetchGroups(const ADObject& user, CacheOps ops) {
    // A user who is still being decided is stored whole afterwards, and must not be served before.
    if (threadWork().setShellInProgress) ops = without(ops, CacheOps::store);
    if (!usersHaveGroups() || !isConnected() || isMembershipUpdated(user, ops)) return;

    Texts before = getValues(user, PN::ZORV_GROUPSIDLIST);
    if (!takeNewGroups(user, ops)) {
        LOG(logger, INFO, "Returning user's(%s) group membership from cache.", user.dn().c_str());
        return;
    }
    completeGroups(user, ops);
    if (before.empty()) return;
    std::ranges::sort(before);
    ScheduleGroupMemberRefreshIfDifferent(before, user[PN::ZORV_GROUPSIDLIST].getValues());
}

bool hasGroupList(const ADObject& user) {
    // Only a foreign user can be in no group at all; all others have a primary group.
    const bool fetchedNone = user.attributeExists(PN::ZORV_GROUPSIDLIST) &&
                             user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0) != 0 &&
                             !user.hasValue(PN::AD_PRIMARYGROUPID);
    return user.hasValue(PN::ZORV_GROUPSIDLIST) || fetchedNone;
}

bool groupsAreKnown(const ADObject& user) { return hasGroupList(user) || !usersHaveGroups(); }

void requireGroups(const ADObject& user) {
    if (!groupsAreKnown(user))
        throw BaseException("The groups of " + user.dn() + " cannot be looked up",
                            result::NETWORK_ERROR);
}

bool fixGroupList(const ADObject& user, Texts& sids) {
    if (!user.hasValue(PN::AD_SIDHISTORY)) return false;
    return std::erase_if(sids, [&](const std::string& sid) {
        if (!isFormerSid(user, SID(sid))) return false;
        LOG(logger, DEBUG, "Removing SID %s from group list (in sidHistory) for user %s",
            sid.c_str(), user.dn().c_str());
        return true;
    });
}

bool fixGroupList(const ADObject& user, ADObjectList& groups) {
    if (!user.hasValue(PN::AD_SIDHISTORY)) return false;
    return std::erase_if(groups, [&](const ADObject& group) {
        if (!isFormerSid(user, group.sid())) return false;
        LOG(logger, INFO, "Removing SID %s from group object list (in sidHistory) for user %s",
            group.sid().toMSString().c_str(), user.dn().c_str());
        return true;
    });
}

}  // namespace zorv
