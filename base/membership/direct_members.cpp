#include "base/membership/direct_members.h"

#include <map>
#include <unordered_set>

#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/outages.h"
#include "base/directory/paged_search_data.h"
#include "base/directory/sid_domains.h"
#include "base/domains/closed_domains.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/membership/batches.h"
#include "base/membership/member_lists.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/zones/hierarchy.h"
#include "base/zones/profile_batch.h"

namespace zorv {

namespace {

LogCategory logger(GROUP_LOG);
LogCategory markerLogger("base.objecthelper.group.marker");

// One value of `member`.
struct Member {
    explicit Member(const std::string& extendedDN)
        : value(extendedDN), dn(DN::dnFromExtendedDN(extendedDN)) {
        if (value.starts_with("<GUID=")) guid = Guid::fromExtendedDN(value);
        if (value.find(">;<SID=") != std::string::npos) sid = SID::fromExtendedDN(value);
    }

    bool isForeignPrincipal() const {
        return !sid.empty() && containsNoCase(dn, ",CN=ForeignSecurityPrincipals,");
    }

    std::string value;
    std::string dn;
    Guid guid;
    // Empty for a contact, which is no account.
    SID sid;
    // The SIDs that a migrated account had before. Its zone data may still link to one of them.
    std::vector<SID> formerSids{};
};
using Members = std::vector<Member>;
using Batch = std::span<const Member>;

// Objects by SID and by DN, so that a member is found among them without comparing it with each.
class ObjectNames final {
public:
    // `name` is a DN or "<SID=...>".
    void add(const std::string& name) {
        m_names.insert(name.starts_with("<SID=") ? SID(name).binary() : lower(name));
    }
    void add(const ADObject& object) {
        add(object.dn());
        if (const SID sid = object.sid(); !sid.empty()) m_names.insert(sid.binary());
    }
    bool contains(const Member& member) const {
        const auto isKnown = [&](const SID& sid) { return m_names.contains(sid.binary()); };
        return (!member.sid.empty() && isKnown(member.sid)) ||
               std::ranges::any_of(member.formerSids, isKnown) ||
               m_names.contains(lower(member.dn));
    }

private:
    std::unordered_set<std::string> m_names;
};

std::string byDN(const Member& member) {
    return "(distinguishedName=" + DN::escapeLDAPString(member.dn) + ")";
}

std::string bySid(const Member& member) {
    const std::string sid = member.sid.toMSString();
    return "(|(objectSid=" + sid + ")(sidHistory=" + sid + "))";
}

class MemberSearch final {
public:
    MemberSearch(const ADObject& group, const ADObject& topGroup, CacheOps ops)
        : m_lastCopies{group, topGroup},
          m_group(group.dn()),
          m_domain(DN::domainFromDN(m_group)),
          m_binding(getBinding(m_domain)),
          m_ops(ops),
          m_found(sideOf(ops)) {}

    void add(Member member);
    DirectMembers finish();

private:
    bool wantsUnixData() const { return sideOf(m_ops) == MemberSide::unixNames; }
    bool takeFromCache(const Member& member);
    void addForeignPrincipal(Member member);
    void fetchFromOwnDomain(Batch batch);
    bool addFromMissingZone(const Member& member);
    void fetchFromOtherDomain(const std::string& domain, Batch batch,
                              std::string (*termOf)(const Member&));
    bool addFromLastLists(const SID& member);
    void goOnWithout(const std::string& domain, Batch batch);
    void addFormerSids(Members& members);
    Members searchMembersExtObj(ProfileBatch& profiles, Members& members, ExtType kind);
    ObjectNames fetchGroupMembers(VEDezurBinding& binding, const std::string& filter,
                                  const AttrList& attributes, CacheOps ops);

    // The group and the one at which the walk began, with the lists that they have had so far.
    const ADObject m_lastCopies[2];
    const std::string m_group;
    const std::string m_domain;
    const BindingPtr m_binding;
    const CacheOps m_ops;
    // The former SIDs of the group's members, by GUID. Read when they are first needed.
    std::optional<std::unordered_map<Guid, std::vector<SID>>> m_formerSids;
    // What is left to fetch, by the name of its domain: members of this forest, and of others.
    std::map<std::string, Members> m_byDN;
    std::map<std::string, Members> m_bySid;
    DirectMembers m_found;
};

bool isIgnored(const std::string& domain) {
    if (!isClosedDomain(domain)) return false;
    LOG(logger, DEBUG, "ignore group member from blocked domain: %s", domain.c_str());
    return true;
}

void MemberSearch::add(Member member) {
    if (member.isForeignPrincipal()) return addForeignPrincipal(std::move(member));
    const std::string domain = DN::domainFromDN(member.dn);
    if (!isIgnored(domain) && !takeFromCache(member)) m_byDN[domain].push_back(std::move(member));
}

bool MemberSearch::takeFromCache(const Member& member) {
    const ADObject cached = dcCache().fetch(member.guid);
    if (!isUsable(cached)) return false;
    if (cached.dn() != member.dn) {
        LOG(logger, DEBUG, "Member(dn=%s) moved, new dn(%s)", member.dn.c_str(),
            cached.dn().c_str());
        return false;
    }
    if (ADObjectHelper::instance().expired(cached, m_ops)) return false;
    m_found.add(cached);
    return true;
}

void MemberSearch::addForeignPrincipal(Member member) {
    // Such as "Authenticated Users": no account stands behind it.
    if (!member.sid.hasDomainPrefix()) return m_found.add(member.sid);

    if (isOutBoundTrust(member.sid, true)) {
        LOG(logger, DEBUG, "Foreign forest SID %s is a one-way outbound trusted domain.",
            member.sid.toMSString().c_str());
        const ADObject account = find(member.sid, *getUserAndGroupAttributes(), m_ops);
        if (isUsable(account)) m_found.add(account);
        return;
    }
    const std::string domain = domainFromSID(member.sid);
    if (domain.empty())
        LOG(logger, INFO, "Unable to determine foreign forest domain name from SID %s, skipping.",
            member.sid.toMSString().c_str());
    else if (!isIgnored(domain))
        m_bySid[domain].push_back(std::move(member));
}

// Reads the former SIDs of all members in one search, since most groups have no migrated members.
void MemberSearch::addFormerSids(Members& members) {
    if (!m_formerSids) {
        m_formerSids.emplace();
        // Some controllers have no index for `memberOf`, and then look at every object. So only a
        // group of several batches is asked about as a whole.
        const std::string isMember = members.size() == m_byDN[m_domain].size()
                                         ? anyOf(members, byDN)
                                         : "(memberOf=" + DN::escapeLDAPString(m_group) + ")";
        for (const ADObject& migrated :
             m_binding->search({.filter = "(&(sIDHistory=*)" + isMember + ")",
             .attributes = {PN::AD_SIDHISTORY},
             .paged = true},
                               CacheOps::unprepared))
            for (const std::string& former : migrated[PN::AD_SIDHISTORY])
                (*m_formerSids)[migrated.guid()].emplace_back(former);
    }
    for (Member& member : members)
        if (const auto former = m_formerSids->find(member.guid); former != m_formerSids->end())
            member.formerSids = former->second;
}

// Takes the members that have zone data of that kind out of `members` and returns them. Their zone
// data is in `profiles` afterwards.
Members MemberSearch::searchMembersExtObj(ProfileBatch& profiles, Members& members, ExtType kind) {
    if (members.empty()) return {};
    std::vector<std::string> names;
    for (const Member& member : members) {
        names.push_back(member.value);
        for (const SID& former : member.formerSids)
            names.push_back(DN::extendedDN(member.guid, former, member.dn));
    }
    ObjectNames targets;
    for (const std::string& target : profiles.read(names, m_binding, m_ops, kind))
        targets.add(target);
    const auto extended = std::ranges::partition(
        members, [&](const Member& member) { return !targets.contains(member); });
    Members taken(std::make_move_iterator(extended.begin()),
                  std::make_move_iterator(extended.end()));
    members.erase(extended.begin(), extended.end());
    return taken;
}

ObjectNames MemberSearch::fetchGroupMembers(VEDezurBinding& binding, const std::string& filter,
                                            const AttrList& attributes, CacheOps ops) {
    ObjectNames names;
    const ADObjectList objects = binding.search({.filter = filter, .attributes = *attributes}, ops);
    LOG(markerLogger, DEBUG, "fetchGroupMembers found %zu members", objects.size());
    for (const ADObject& object : objects) {
        names.add(object);
        m_found.add(object);
    }
    return names;
}

void MemberSearch::fetchFromOwnDomain(Batch batch) {
    ProfileBatch profiles;
    Members rest(batch.begin(), batch.end());
    // An object that was not prepared must not take the place of a prepared one in the cache.
    CacheOps ops = without(m_ops, CacheOps::store);
    if (wantsUnixData()) {
        ops = m_ops;
        addFormerSids(rest);
        for (const ExtType kind : {ExtType::user, ExtType::group})
            if (const Members extended = searchMembersExtObj(profiles, rest, kind);
                !extended.empty())
                fetchGroupMembers(*m_binding, anyOf(extended, byDN), getUserAndGroupAttributes(),
                                  ops);
    }
    if (rest.empty()) return;
    // Of the members without zone data only the groups are fetched, since an account's SID is
    // already in its `member` value.
    const ObjectNames groups =
        fetchGroupMembers(*m_binding, "(&(objectCategory=Group)" + anyOf(rest, byDN) + ")",
                          getGroupAttributes(), ops);
    for (const Member& member : rest)
        if (!member.sid.empty() && !groups.contains(member) && !addFromMissingZone(member))
            m_found.add(member.sid);
}

// Adds an account without zone data that is known from a zone which is missing now.
bool MemberSearch::addFromMissingZone(const Member& member) {
    if (!wantsUnixData() || !getZoneHierarchy()->lacksZone()) return false;
    const ADObject cached = dcCache().fetch(member.guid);
    if (!isUsable(cached) || !cached.hasValue(PN::ZORV_UNIXNAME)) return false;
    m_found.add(cached);
    return true;
}

void MemberSearch::fetchFromOtherDomain(const std::string& domain, Batch batch,
                                        std::string (*termOf)(const Member&)) {
    LOG(logger, DEBUG, "fetching members of group from other domain '%s'", domain.c_str());
    // This spares each member searches of its own while it is prepared.
    ProfileBatch profiles;
    if (wantsUnixData()) {
        Members members(batch.begin(), batch.end());
        for (const ExtType kind : {ExtType::user, ExtType::group})
            searchMembersExtObj(profiles, members, kind);
    }
    ObjectNames found;
    try {
        found = fetchGroupMembers(*getBinding(domain), anyOf(batch, termOf),
                                  getUserAndGroupAttributes(),
                                  wantsUnixData() ? m_ops : without(m_ops, CacheOps::store));
    } catch (const ZORVException& error) {
        if (!isOtherDomainsFailure(error)) throw;
        LOG(logger, DEBUG, "Going on without the domain %s: %s", domain.c_str(), error.what());
        return goOnWithout(domain, batch);
    }
    // A group keeps the former DN of a member from another domain for a while, but its SID is
    // right.
    for (const Member& member : batch)
        if (!member.sid.empty() && !found.contains(member)) m_found.add(member.sid);
}

bool MemberSearch::addFromLastLists(const SID& member) {
    return std::ranges::any_of(m_lastCopies, [&](const ADObject& group) {
        return m_found.accounts.addFromLastLists(group, member);
    });
}

// Takes the members of a domain that can't be asked from their cached copies, however old these
// are. Of a member without one, the last lists have what the directory side needs. If they don't
// have the member, only its SID is known, and it may be a group.
void MemberSearch::goOnWithout(const std::string& domain, Batch batch) {
    for (const Member& member : batch) {
        const ADObject cached = dcCache().fetch(
            member.isForeignPrincipal() ? ADObjectHelper::instance().indexOfSid(member.sid)
                                        : member.guid);
        if (isUsable(cached) && cached.category() != PN::AD_FOREIGN_SECURITY_PRINCIPAL) {
            m_found.add(cached);
            continue;
        }
        if (!wantsUnixData() && addFromLastLists(member.sid)) continue;
        if (!member.sid.empty()) m_found.add(member.sid);
        m_found.accounts.missingDomains.push_back(domain);
    }
}

DirectMembers MemberSearch::finish() {
    for (const auto& [domain, members] : m_byDN) {
        for (const Batch batch : inBatches(members)) {
            throwIfShuttingDown();
            if (domain == m_domain)
                fetchFromOwnDomain(batch);
            else
                fetchFromOtherDomain(domain, batch, byDN);
        }
    }
    for (const auto& [domain, members] : m_bySid) {
        for (const Batch batch : inBatches(members)) {
            throwIfShuttingDown();
            fetchFromOtherDomain(domain, batch, bySid);
        }
    }
    return std::move(m_found);
}

}  // namespace

void DirectMembers::add(const ADObject& member) {
    if (member.category() == AD_GROUP_CATEGORY)
        nestedGroups.push_back(member);
    else
        accounts.add(member, m_side);
}

std::vector<std::string> readMemberValues(const ADObject& group) {
    ADObject reader = group.copy({});
    getBinding(DN::domainFromDN(group.dn()))
        ->getAttributeValues(reader, PN::AD_MEMBER, ExtendedDN::keep,
                             CacheOps::read | CacheOps::revalidate);
    return reader[PN::AD_MEMBER].getValues();
}

DirectMembers findDirectMembers(const ADObject& group, const ADObject& topGroup,
                                const std::vector<std::string>& values, CacheOps ops) {
    MemberSearch search(group, topGroup, ops);
    for (const std::string& value : values) search.add(Member(value));
    return search.finish();
}

void addPrimaryGroupUsers(const ADObject& group, DirectMembers& members, CacheOps ops) {
    // The token is the group's RID, which is also there when the attribute was not read.
    const uint32_t token = group.getUInt(PN::AD_PRIMARYGROUPTOKEN, group.sid().rid());
    LOG(logger, DEBUG, "Finding users that have %s as their primary group, token %u",
        group.dn().c_str(), token);
    const CacheOps searchOps = sideOf(ops) == MemberSide::directory
                                   ? CacheOps::unprepared
                                   : defaultOps | (ops & CacheOps::refresh);
    LdapPagedSearchData users(
        configuredPageSize(), getBinding(DN::domainFromDN(group.dn())),
        {.filter = VS("(primaryGroupID=%u)", token), .attributes = *getUserAttributes()},
        searchOps);
    for (ADObjectList page = users.takePage(); !page.empty(); page = users.takePage()) {
        throwIfShuttingDown();
        for (const ADObject& user : page) members.add(user);
    }
}

}  // namespace zorv
