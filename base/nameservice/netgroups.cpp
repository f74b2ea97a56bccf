#include "base/nameservice/netgroups.h"

#include <deque>
#include <set>

#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/outages.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/membership/group_members.h"
#include "base/membership/member_lists.h"
#include "base/nameservice/netgroup_helper.h"
#include "base/schemas/netgroup_triple.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/finders.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.netgroup");

NetgroupObjectHelper& helper() { return NetgroupObjectHelper::instance(); }

std::string nameOf(const ADObject& netgroup) { return netgroup.getString(PN::ZORV_NGRNAME); }

bool isMadeUp(const ADObject& netgroup) {
    return isUsable(netgroup) && netgroup.hasValue(PN::ZORV_FAKEOBJECT);
}

bool isFresh(const ADObject& cached, CacheOps ops) {
    return !cached.isNull() && has(ops, CacheOps::read) &&
           (isCacheOnly(ops) || !ADObjectHelper::instance().expired(cached, ops));
}

// Returns the result of `ask`, or the cached netgroup when no controller can be reached.
template <class Ask>
ADObject askOrKeep(const ADObject& cached, const Ask& ask) {
    try {
        return ask();
    } catch (const ZORVException& error) {
        if (!isUsable(cached) || !isConnectionFailure(error)) throw;
        return cached;
    }
}

// Makes up the netgroup of a directory group anew; `cached` is the cache's entry under the
// netgroup's name. Returns a null object when the group does not exist.
ADObject remakeNetgroup(const std::string& groupName, const ADObject& cached, CacheOps ops) {
    try {
        return askOrKeep(cached, [&] { return makeNetgroup(groupName, ops); });
    } catch (const NotFoundException& error) {
        LOG(logger, INFO, "Can't create netgroup from AD group %s: %s", groupName.c_str(),
            error.what());
        dcCache().flush(cached);
        return nullptr;
    }
}

// Returns the netgroup that stands for a directory group, or a null object when there is none.
ADObject netgroupOfGroup(const std::string& groupName, CacheOps ops) {
    const std::string name = makeNetgroupName(groupName);
    const ADObject cached = helper().cached(name);
    if (!isUsable(cached)) return remakeNetgroup(groupName, cached, ops);
    // The zone has a netgroup of that name itself.
    if (!isMadeUp(cached)) {
        const ADObject own = findNetgroupByName(name, ops);
        return isUsable(own) ? own : remakeNetgroup(groupName, nullptr, ops);
    }
    const std::string holder = cached.getString(PN::AD_SAMACCOUNTNAME);
    if (!equalNoCase(holder, groupName)) {
        LOG(logger, WARN, "Can't create netgroup from AD group %s: %s is the netgroup of %s",
            groupName.c_str(), name.c_str(), holder.c_str());
        return nullptr;
    }
    return isFresh(cached, ops) ? cached : remakeNetgroup(groupName, cached, ops);
}

// Like `netgroupOfGroup`, for a group that another netgroup names. Also returns a null object when
// another domain than the host's own can't be asked about the group, so that the other members are
// served. Each expansion tries again.
ADObject netgroupOfMember(const std::string& groupName, CacheOps ops) {
    try {
        return netgroupOfGroup(groupName, ops);
    } catch (const ZORVException& error) {
        if (!isOtherDomainsFailure(error)) throw;
        LOG(logger, INFO, "Can't create netgroup from AD group %s: %s", groupName.c_str(),
            error.what());
        return nullptr;
    }
}

// A netgroup may have been moved to another zone, or a nearer zone may have got a map of its own.
bool isInThisHostsMap(const ADObject& netgroup) {
    return equalNoCase(DN::parent(netgroup.dn()),
                       nisMapSchema()->containerName(AD_NETGROUP_CATEGORY));
}

// Reads an expired netgroup again. Returns no object when it has been deleted or renamed, or is no
// longer in this host's netgroup map.
ADObject renew(const ADObject& cached, CacheOps ops) {
    if (!isMadeUp(cached)) {
        const ADObject current = find(cached.guid(), *helper().getAttrs(), ops);
        if (!isUsable(current) || nameOf(current) != nameOf(cached)) return nullptr;
        if (isInThisHostsMap(current)) return current;
        dcCache().flush(current);
        return nullptr;
    }
    const std::string groupName = cached.getString(PN::AD_SAMACCOUNTNAME);
    if (isUsable(helper().findNSSObjectByValue(PN::ZORV_NGRADGROUPS, groupName, ops)))
        return remakeNetgroup(groupName, cached, defaultOps);
    dcCache().flush(cached);
    return nullptr;
}

// Gathers the triples of netgroups, each netgroup once.
class Expansion final {
public:
    Expansion(const ADObject& top, CacheOps ops) : m_ops(ops), m_seen{nameOf(top)}, m_open{top} {
        for (; !m_open.empty(); m_open.pop_front()) visit(m_open.front());
    }

    std::set<std::string> triples;

private:
    void visit(const ADObject& netgroup) {
        const ADAttribute& own = netgroup[PN::ZORV_NGRTRIPLES];
        triples.insert(own.begin(), own.end());
        // Directory groups are resolved by their own names, since the cache may have dropped their
        // made-up netgroups.
        for (const std::string& group : netgroup[PN::ZORV_NGRADGROUPS])
            if (const ADObject member = netgroupOfMember(group, m_ops);
                isUsable(member) && m_seen.insert(nameOf(member)).second)
                m_open.push_back(member);
        for (const std::string& name : netgroup[PN::ZORV_NGRMEMBERGROUPS]) {
            if (!m_seen.insert(name).second) continue;
            if (const ADObject member = findNetgroupByName(name, m_ops); isUsable(member))
                m_open.push_back(member);
            else
                LOG(logger, INFO, "Unmapped member netgroup %s found in %s", name.c_str(),
                    nameOf(netgroup).c_str());
        }
    }

    const CacheOps m_ops;
    std::set<std::string> m_seen;
    std::deque<ADObject> m_open;
};

}  // namespace

ADObject findNetgroupByName(const std::string& name, CacheOps ops) {
    if (!canBeName(name)) return nullptr;
    const ADObject cached = has(ops, CacheOps::read) ? helper().cached(name) : nullptr;
    if (isFresh(cached, ops) || isCacheOnly(ops)) return cached;
    if (isUsable(cached)) {
        const ADObject current = askOrKeep(cached, [&] { return renew(cached, ops); });
        if (isUsable(current)) return current;
    }
    const ADObject found = helper().findNSSObjectByKey(name, ops);
    if (!isUsable(cached) && has(ops, CacheOps::store)) dcCache().flush(cached);
    return isUsable(found) ? found
                           : rememberMiss(AD_NETGROUP_CATEGORY, PN::ZORV_NGRNAME, name, ops);
}

ADObjectList findNetgroupsByTriple(std::string_view name, const std::string& triple, CacheOps ops) {
    return nisMapSchema()->findByNssKeyValue(name, {{PN::ZORV_NGRTRIPLES, triple}},
                                             AD_NETGROUP_CATEGORY, ops, Case::ignored);
}

void expandTriples(const ADObject& netgroup, CacheOps ops) {
    std::set<std::string> all;
    try {
        all = Expansion(netgroup, ops).triples;
    } catch (const ZORVException& error) {
        // The cache may no longer know that a member doesn't exist. The last expansion stands.
        if (!isConnectionFailure(error) || !netgroup.hasValue(PN::ZORV_NGRALLTRIPLES)) throw;
        LOG(logger, INFO, "Netgroup %s keeps its former triples: %s", nameOf(netgroup).c_str(),
            error.what());
        return;
    }
    netgroup[PN::ZORV_NGRALLTRIPLES] = ADAttribute::Values(all.begin(), all.end());
    LOG(logger, DEBUG, "Netgroup %s has %zu triples and %zu total triples from %zu subgroups",
        nameOf(netgroup).c_str(), netgroup[PN::ZORV_NGRTRIPLES].size(), all.size(),
        netgroup[PN::ZORV_NGRMEMBERGROUPS].size());
    if (has(ops, CacheOps::store))
        dcCache().storeUpdateAttrs(netgroup, {PN::ZORV_NGRALLTRIPLES}, ZorvCache::Indexes::keep);
}

std::string makeNetgroupName(std::string_view groupName) {
    static constexpr std::string_view ALLOWED = ".-_abcdefghijklmnopqrstuvwxyz1234567890";
    std::string name = lower(groupName);
    if (const size_t at = name.find('@'); at != name.npos)
        name.replace(at, 1, Props().getProperty(PN::QUORAD_NETGROUP_AT_REPLACEMENT, "-at-"));
    for (char& c : name)
        if (ALLOWED.find(c) == ALLOWED.npos) c = '_';
    return name;
}

// Fetches a missing or expired member list now. If an expired one were left to the background, the
// old members would stay in the netgroup for its whole cache age.
static void refreshMembers(const ADObject& group) {
    if (_chkMemberRefresh(group, defaultOps, MemberSide::unixNames) == MemberState::upToDate)
        return;
    std::string domain;
    try {
        fetchGroupUsers(group, defaultOps);
    } catch (const ZORVException& error) {
        domain = error.domain();
    }
    if (!hasMemberList(group, MemberSide::unixNames)) throwMembersUnknown(group, domain);
}

GroupTriples groupToTriples(const ADObject& group) {
    refreshMembers(group);
    const bool hasAllComputers = fetchGroupComputers(group, defaultOps);

    const ADAttribute& users = group[PN::ZORV_MEMBERS];
    const ADAttribute& computers = group[PN::ZORV_COMPUTERS];
    if (!users.empty() && !computers.empty())
        LOG(logger, DEBUG, "Netgroup %s contains both users and hosts which is unusual",
            group.dn().c_str());
    std::vector<std::string> triples;
    for (const std::string& user : users) triples.push_back(makeTriple("-", user, ""));
    for (const std::string& computer : computers) triples.push_back(makeTriple(computer, "-", ""));
    LOG(logger, DEBUG, "Translated %s into %zu triples", group.dn().c_str(), triples.size());
    return {std::move(triples), hasAllComputers && !lacksMembers(group, MemberSide::unixNames)};
}

ADObject makeNetgroup(const std::string& groupName, CacheOps ops) {
    const ADObject group = findGroupBySamAccountName(groupName, ops);
    if (!isUsable(group)) throw NotFoundException("No such group " + groupName, 1);

    const std::string name = makeNetgroupName(groupName);
    const GroupTriples members = groupToTriples(group);
    const ADObject earlier = helper().cached(name);
    if (!members.areAll && isMadeUp(earlier)) return earlier;

    const ADObject netgroup("CN=" + name + ",CN=netgroup,CN=NisMaps," + group.dn());
    netgroup.setAcquired(group.getAcquired());
    netgroup[PN::AD_OBJECTCATEGORY] =
        VS("CN=%s,CN=Schema,CN=Configuration,%s", AD_NETGROUP_CATEGORY,
           DN::domainFromDN(group.dn()).c_str());
    netgroup[PN::ZORV_NGRNAME] = name;
    netgroup[PN::AD_CN] = name;
    netgroup[PN::ZORV_NGRTRIPLES] = members.triples;
    netgroup[PN::AD_SAMACCOUNTNAME] = groupName;
    netgroup[PN::ZORV_SERVER] = group.getString(PN::ZORV_SERVER);
    netgroup[PN::ZORV_FAKEOBJECT] = true;

    // It takes the place of an earlier one, or of a negative entry, in one step.
    const bool replaces = isMadeUp(earlier) || (!earlier.isNull() && earlier.isNegative());
    netgroup.setGuid(replaces ? earlier.guid() : Guid::generate());
    if (members.areAll && has(ops, CacheOps::store)) dcCache().store(netgroup);
    LOG(logger, DEBUG, "Created netgroup %s with %zu members", name.c_str(),
        netgroup[PN::ZORV_NGRTRIPLES].size());
    return netgroup;
}

void createADNetgroups(const ADObject& netgroup, CacheOps ops) {
    for (const std::string& group : netgroup[PN::ZORV_NGRADGROUPS]) {
        // A cached netgroup of the zone is used as it is, since renewing it would prepare it and
        // might recurse into this function.
        const ADObject cached = helper().cached(makeNetgroupName(group));
        const ADObject member =
            isUsable(cached) && !isMadeUp(cached) ? cached : netgroupOfMember(group, ops);
        if (isUsable(member)) netgroup[PN::ZORV_NGRMEMBERGROUPS] += nameOf(member);
    }
    sortUniqueValues(netgroup, PN::ZORV_NGRMEMBERGROUPS);
}

}  // namespace zorv
