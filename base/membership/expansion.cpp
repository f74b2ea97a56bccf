// Builds a group's lists from its direct members and the lists of its nested groups. Nothing is
// written into a group before its lists are whole. Lists that lack the members of a domain that is
// down are written too, unless the group has whole ones from before. Only a list of SIDs without
// the members of another forest also replaces a whole one.

#include <ldap.h>

#include <unordered_map>

#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/outages.h"
#include "base/directory/thread_work.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/membership/batches.h"
#include "base/membership/direct_members.h"
#include "base/membership/group_members.h"
#include "base/membership/group_type.h"
#include "base/membership/member_lists.h"
#include "base/users/attributes.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger(GROUP_LOG);
LogCategory markerLogger("base.objecthelper.group.marker");

bool isOverridden(const ADObject& group) { return group.getBool(PN::ZORV_MEMBERSHIPOVER, false); }

// The group as it is now: a circle has led the walk to the group itself, and so it was read anew,
// maybe with another override.
ADObject latestCopy(const ADObject& group) {
    const ADObject cached = dcCache().fetch(cacheKey(group));
    return isUsable(cached) ? cached : group;
}

// A domain-local group counts in its own domain only.
bool isLocalToOtherDomain(const ADObject& group) {
    return groupTypeOf(group) == (GROUP_TYPE_SECURITY | GROUP_TYPE_DOMAIN_LOCAL) &&
           DN::domainFromDN(group.dn()) != joinedDomainName();
}

bool listsPrimaryMembers(const ADObject& group) {
    return Props().getBool(PN::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP,
                           defaults::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP) &&
           loadedZoneHierarchy()
               ->getSchema(JOINED_ZONE_LEVEL)
               ->allowsAllObjects(group, DSObjectType_Group);
}

// One walk down from a group. Each nested group is opened once, however often it is met.
class Expansion final {
public:
    Expansion(const ADObject& topGroup, CacheOps ops)
        : m_topGroup(topGroup), m_ops(ops), m_side(sideOf(ops)) {}

    MemberFetch fetch();

private:
    struct Result {
        MemberLists lists{};
        // A circle leads back to a group that is still open, whose members are missing here.
        bool incomplete = false;
    };

    Result rebuild(const ADObject& group);
    Result collect(const ADObject& group, const std::vector<std::string>& values);
    void addSubGroup(Result& result, const ADObject& group, const ADObject& nested);
    Result expandSubGroup(const ADObject& nested);
    Result resultWithout(const std::string& domain, const ADObject& nested) const;
    bool isOpen(const std::string& dn) const;
    bool isInOpenCircle(const ADObject& nested) const;
    bool hasUsableLists(const ADObject& nested) const;

    const ADObject m_topGroup;
    const CacheOps m_ops;
    const MemberSide m_side;
    // The groups that the walk has met, by DN. A group that is still being expanded has no result.
    std::unordered_map<std::string, std::optional<Result>> m_doneGroups;
};

bool Expansion::isOpen(const std::string& dn) const {
    const auto done = m_doneGroups.find(dn);
    return done != m_doneGroups.end() && !done->second;
}

// In a circle, the nested group's lists hold the former members of the very group that is being
// rebuilt.
bool Expansion::isInOpenCircle(const ADObject& nested) const {
    return std::ranges::any_of(nested[PN::ZORV_SUBGROUPS], [&](auto& dn) { return isOpen(dn); });
}

bool Expansion::hasUsableLists(const ADObject& nested) const {
    if (!hasSources(nested, m_side) || isInOpenCircle(nested)) return false;
    // The Unix side of a group with an override never expires.
    const bool fresh =
        _chkMemberRefresh(nested, m_ops, isOverridden(nested) ? MemberSide::directory : m_side) ==
        MemberState::upToDate;
    if (!canCheckForChanges()) return fresh;
    // The names can be outdated although no group has changed.
    const bool mayBeOld = m_side == MemberSide::directory && !has(m_ops, CacheOps::refresh);
    return (fresh || mayBeOld) && !subGroupsNeedRefresh(nested, m_side);
}

Expansion::Result Expansion::expandSubGroup(const ADObject& nested) {
    if (hasUsableLists(nested)) return {MemberLists::of(nested, m_side)};
    try {
        return rebuild(nested);
    } catch (const ZORVException& e) {
        // This code from a later search, for instance of a zone's container, is a real failure.
        if (dynamic_cast<const LDAPNoSuchObjectException*>(&e) &&
            !m_doneGroups.contains(nested.dn())) {
            LOG(logger, INFO, "_FetchGrpUsers Skip subgroup: %s deleted from AD.",
                nested.dn().c_str());
            return {};
        }
        if (!isOtherDomainsFailure(e)) throw;
        LOG(logger, DEBUG, "Using the old lists of subgroup %s: %s", nested.dn().c_str(), e.what());
        return resultWithout(e.domain(), nested);
    }
}

// Returns what is known of a nested group that could not be expanded because `domain` can't be
// asked. While its own domain is down, the group's old lists are the last word.
Expansion::Result Expansion::resultWithout(const std::string& domain,
                                           const ADObject& nested) const {
    const bool hasLists = hasMemberList(nested, m_side) && !isInOpenCircle(nested);
    Result result;
    if (hasLists)
        result.lists = MemberLists::of(nested, m_side);
    else if (m_side == MemberSide::directory &&
             result.lists.addFromLastLists(m_topGroup, nested.sid()))
        return result;
    if (!hasLists || !equalNoCase(DN::domainFromDN(nested.dn()), domain))
        result.lists.missingDomains.push_back(domain);
    return result;
}

void Expansion::addSubGroup(Result& result, const ADObject& group, const ADObject& nested) {
    const std::string dn = nested.dn();
    result.lists.subGroups.push_back(dn);
    if (isOpen(dn)) {
        LOG(logger, DEBUG, "skipping subgroup %s, which is being expanded", dn.c_str());
        result.incomplete = true;
        return;
    }
    if (!m_doneGroups.contains(dn)) {
        LOG(logger, DEBUG, "adding subgroup %s", dn.c_str());
        Result expanded = expandSubGroup(nested);
        m_doneGroups[dn] = std::move(expanded);
    }
    const Result& expanded = *m_doneGroups[dn];
    result.lists.merge(expanded.lists, nested);
    result.incomplete |= expanded.incomplete;
    const bool isWhole = !expanded.incomplete && expanded.lists.missingDomains.empty();
    if (isWhole && !equalNoCase(DN::domainFromDN(dn), DN::domainFromDN(group.dn())))
        result.lists.remember(expanded.lists, nested);
}

Expansion::Result Expansion::collect(const ADObject& group,
                                     const std::vector<std::string>& values) {
    if (isLocalToOtherDomain(group)) {
        LOG(logger, DEBUG, "%s: is a domain local group from another domain, therefore no users",
            group.dn().c_str());
        return {};
    }
    DirectMembers members = findDirectMembers(group, m_topGroup, values, m_ops);
    if (listsPrimaryMembers(group)) addPrimaryGroupUsers(group, members, m_ops);

    Result result{std::move(members.accounts)};
    for (const ADObject& nested : members.nestedGroups) addSubGroup(result, group, nested);
    return result;
}

Expansion::Result Expansion::rebuild(const ADObject& group) {
    const std::string dn = group.dn();
    LOG(logger, DEBUG, "Fetching members of %s (cacheOps=%x)", dn.c_str(), bitsOf(m_ops));
    std::vector<std::string> values = readMemberValues(group);
    const bool isFirst = m_doneGroups.empty();
    m_doneGroups[dn] = std::nullopt;

    Result result = collect(group, values);
    // If the controller was lost meanwhile, cached answers of any age have stood in for it.
    getBinding(DN::domainFromDN(dn))->unexpectedDisconnectCheck();
    // An override sets the names. Roles go by the accounts, which remain the directory's.
    const ADObject latest = result.incomplete ? latestCopy(group) : group;
    if (m_side == MemberSide::unixNames && isOverridden(latest)) {
        result.lists.names = getValues(latest, PN::ZORV_MEMBERS);
        result.lists.overriddenNames.clear();
    }
    result.lists.addSource(group);
    result.lists.normalize();
    std::erase(result.lists.subGroups, dn);
    LOG(markerLogger, DEBUG, "Put %zu zorv users (%zu ad members) into %s",
        result.lists.names.size(), result.lists.sids.size(), dn.c_str());

    // An old list of SIDs would admit our former members for as long as another forest is down.
    const MemberLists::List& missing = result.lists.missingDomains;
    const bool needsWholeList = m_side == MemberSide::unixNames
                                    ? !missing.empty()
                                    : std::ranges::any_of(missing, mayHoldOurAccounts);
    if (needsWholeList && hasMemberList(group, m_side) && !lacksMembers(group, m_side))
        throwMembersUnknown(group, missing.front());

    // The group at which the walk began is complete, even if groups below it form a circle.
    if (result.incomplete && !isFirst) {
        LOG(logger, DEBUG, "group %s is expanded incompletely", dn.c_str());
        return result;
    }
    LOG(logger, DEBUG, "group %s is expanded completely", dn.c_str());
    group[PN::AD_MEMBER] = std::move(values);
    updateGroupMembersAttr(group, result.lists, m_side, m_ops);
    return result;
}

MemberFetch Expansion::fetch() {
    const ADObject& group = m_topGroup;
    // A role, a Unix name or the account itself can go without any group changing.
    if (!has(m_ops, CacheOps::refresh) && !subGroupsNeedRefresh(group, m_side) &&
        (m_side == MemberSide::directory || updateGroupUsersVisibility(group, m_ops))) {
        LOG(logger, DEBUG, "_fetchGrpUsers %s no sub group changes, update acquisition timestamps",
            group.dn().c_str());
        markMembersAcquired(group, m_side, m_ops);
        return MemberFetch::unchanged;
    }
    rebuild(group);
    return MemberFetch::rebuilt;
}

}  // namespace

MemberFetch fetchGroupUsers(const ADObject& group, CacheOps ops) {
    if (group.hasValue(PN::ZORV_FAKEOBJECT)) return MemberFetch::notApplicable;
    const std::string dn = group.dn();
    LOG(markerLogger, DEBUG, "FetchGroupUsers Begin: %s (cacheOps=%x)", dn.c_str(), bitsOf(ops));
    if (!isConnected() || has(ops, CacheOps::cacheOnly)) {
        LOG(markerLogger, DEBUG, "FetchGroupUsers Skip (disconnected): %s", dn.c_str());
        return MemberFetch::couldNotAsk;
    }
    const ScopedThreadFlag manyUsers(threadWork().readsManyUsers);
    try {
        const MemberFetch outcome = Expansion(group, ops).fetch();
        LOG(markerLogger, DEBUG, "FetchGroupUsers End: %s", dn.c_str());
        return outcome;
    } catch (const ZORVException& e) {
        LOG(markerLogger, DEBUG, "FetchGroupUsers Fail: %s (%s). Using old lists.", dn.c_str(),
            e.what());
        throw;
    }
}

}  // namespace zorv
