/*
 * Climbs the `member` links from a user to the groups above. The public methods choose the
 * starting points, `loadParentGroupsByScope` picks the bindings that can hold groups of the wanted
 * scopes, and `loadParentGroups` searches one binding and calls back for each new group.
 * `m_groups` is both the result and the record of visited groups, so a cycle of nested groups
 * ends. For the same reason a group that was put in with `add` is not climbed when a search meets
 * it; `findDomainLocalGroups` and the walk for foreign users start from such groups instead.
 */
#include "base/membership/group_walk.h"

#include "base/directory/find.h"
#include "base/directory/paged_search_data.h"
#include "base/directory/sid_domains.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/membership/batches.h"
#include "base/membership/group_type.h"
#include "base/membership/user_groups.h"
#include "base/users/attribute_lists.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

// Depths 0 to 31 are searched. Beyond that the walk logs a warning and keeps what it has found,
// without throwing.
constexpr int MAX_DEPTH = 32;
constexpr size_t FOREIGN_PRINCIPALS_PER_SEARCH = 5;
constexpr uint32_t ANY_SCOPE = GROUP_TYPE_DOMAIN_LOCAL | GROUP_TYPE_GLOBAL | GROUP_TYPE_UNIVERSAL;

struct GroupScope {
    uint32_t bit;
    const char* name;
};

std::vector<GroupScope> scopesIn(uint32_t bits) {
    std::vector<GroupScope> scopes{{GROUP_TYPE_DOMAIN_LOCAL, "local"},
                                   {GROUP_TYPE_GLOBAL, "global"},
                                   {GROUP_TYPE_UNIVERSAL, "universal"}};
    std::erase_if(scopes, [&](const GroupScope& scope) { return !(bits & scope.bit); });
    return scopes;
}

// The filter compares the whole "groupType" and not single bits. For the global scope it is
// 0x80000002, which gives "(groupType=2147483650)". Distribution groups lack the high bit and
// never match, so nesting through them is not followed.
std::string parentsFilter(const std::string& member, uint32_t scope) {
    const std::string types = anyOf(scopesIn(scope), [](const GroupScope& one) {
        return VS("(groupType=%u)", GROUP_TYPE_SECURITY | one.bit);
    });
    return "(&(objectCategory=group)(member=" + member + ")" + types + ")";
}

// The scopes of the groups that a group can be a member of, by the directory's rules of nesting.
uint32_t scopesAbove(uint32_t groupType) {
    // The order of the tests decides. A universal group, 0x80000008, gives domain-local and
    // universal. A global group reaches the last line, and so does the type 0 of an object without
    // "groupType", for which no scope may be ruled out.
    if (groupType & GROUP_TYPE_DOMAIN_LOCAL) return GROUP_TYPE_DOMAIN_LOCAL;
    if (groupType & GROUP_TYPE_UNIVERSAL) return GROUP_TYPE_DOMAIN_LOCAL | GROUP_TYPE_UNIVERSAL;
    return ANY_SCOPE;
}

}  // namespace

std::string groupScopeNames(uint32_t scope) {
    std::vector<std::string> names;
    for (const GroupScope& one : scopesIn(scope)) names.push_back(one.name);
    return joinStrings(names, "|");
}

// Only these two flags of `ops` have an effect. The others are dropped, and the searches run with
// one of the two presets.
GroupWalk::GroupWalk(ADObject user, CacheOps ops)
    : m_user(std::move(user)),
      m_ops(has(ops, CacheOps::refresh) || has(ops, CacheOps::forced) ? refreshOps : defaultOps) {}

bool GroupWalk::isForeignUser() const {
    if (m_user.getBool(PN::ZORV_FOREIGN, false)) return true;
    // A user without zone data lacks that mark.
    return DN::domainFromDN(m_user.dn()) != joinedDomainName() && isForeignSid(m_user.sid());
}

std::string GroupWalk::parentLink() const {
    // The SID is a usable fallback because `walkFromForeignPrincipals` looks for principals whose
    // "cn" is a SID.
    const SID sid = m_user.sid();
    return m_user.getString(PN::ZORV_PARENTLINK, sid.empty() ? "" : sid.toMSString());
}

// A user that was sought as a group, by an id that is also the uid, was read without this
// attribute.
static unsigned primaryGroupId(const ADObject& user) {
    // 0 means that the attribute is absent, here and in the result; `findAllGroups` then leaves
    // out the primary group.
    if (const unsigned rid = user.getUInt(PN::AD_PRIMARYGROUPID, 0)) return rid;
    const ADObject found = getBinding(DN::domainFromDN(user.dn()))
                               ->ADHealingBinding::fetch({.dn = user.guid().toDN(),
                                                          .attributes = {PN::AD_PRIMARYGROUPID}});
    return found.isNull() ? 0 : found.getUInt(PN::AD_PRIMARYGROUPID, 0);
}

void GroupWalk::findAllGroups() {
    if (isForeignUser()) return findAllGroupsForForeignUser();

    SID primary = m_user.sid();
    LOG(logger, DEBUG, "user sid = %s", primary.toMSString().c_str());
    // The directory doesn't list a user in the `member` attribute of the primary group, so the
    // search from the user can't find that group. Its SID is the user's with the last number
    // replaced: S-1-5-21-1-2-3-1105 with the id 513 gives S-1-5-21-1-2-3-513.
    if (const unsigned rid = primaryGroupId(m_user)) {
        primary.setRid(rid);
        LOG(logger, DEBUG, "group sid = %s", primary.toMSString().c_str());
        // This comes before the look-up, so that the group counts even when its object can't be
        // found. Only its parents are missing then.
        m_groups.insert(primary.toMSString());
        const ADObject group = find(primary, *getGroupAttributes(),
                                    CacheOps::read | CacheOps::store | CacheOps::neverExpire);
        if (isUsable(group))
            loadParentGroupsByScope(group.guid().toDN(), scopesAbove(groupTypeOf(group)), 0);
    }
    loadParentGroupsByScope(m_user.guid().toDN(), ANY_SCOPE, 0);
}

void GroupWalk::findAllGroupsForForeignUser() {
    LOG(logger, DEBUG, "Getting groups for for foreign user %s from tokenGroups",
        m_user.dn().c_str());
    // The groups known so far can be foreign principals of the joined domain just like the user.
    // They are copied because the walk adds to `m_groups`.
    std::vector<std::string> sids(m_groups.begin(), m_groups.end());
    if (const std::string link = parentLink(); !link.empty())
        sids.push_back(link);
    else
        LOG(logger, DEBUG, "user %s is foreign with no parentLink", m_user.dn().c_str());
    walkFromForeignPrincipals(sids);
}

void GroupWalk::walkFromForeignPrincipals(const std::vector<std::string>& sids) {
    // The names of a batch are alternatives in one filter, so 12 SIDs take three searches, of 5, 5
    // and 2.
    for (const auto batch : inBatches(sids, FOREIGN_PRINCIPALS_PER_SEARCH)) {
        const std::string names = anyOf(
            batch, [](const std::string& sid) { return "(cn=" + DN::escapeLDAPString(sid) + ")"; });
        const SearchRequest request{
            .filter = "(&(objectCategory=ForeignSecurityPrincipal)" + names + ")",
            .attributes = *getGenericAttrs()};
        // Only domain-local groups can have foreign security principals as members, so the other
        // scopes need no search at this level.
        for (const ADObject& principal : dcBinding()->search(request, m_ops))
            loadParentGroupsByScope(principal.guid().toDN(), GROUP_TYPE_DOMAIN_LOCAL, 0);
    }
}

void GroupWalk::findDomainLocalGroups() {
    const BindingPtr joined = dcBinding();
    loadParentGroups(*joined, m_user.guid().toDN(), GROUP_TYPE_DOMAIN_LOCAL, 0);
    // The loop runs over a copy, since the searches insert into `m_groups`. Groups that they add
    // have had their parents searched already and need no second visit.
    for (const std::string& sid : Sids(m_groups)) {
        const std::string member = memberReference(SID(sid));
        if (member.empty())
            m_unknown.insert(sid);
        else
            loadParentGroups(*joined, member, GROUP_TYPE_DOMAIN_LOCAL, 0);
    }
}

std::string GroupWalk::memberReference(const SID& group) {
    const std::string text = group.toMSString();
    const std::string domain = domainFromSID(group);
    if (domain.empty()) {
        LOG(logger, WARN, "Can't find domain for %s", text.c_str());
        return {};
    }
    // The joined domain's own groups can be named by SID without a look-up. A group of another
    // domain has to be found first, to learn its GUID.
    if (domain == joinedDomainName()) return group.toDN();

    LOG(logger, DEBUG,
        "Cannot search group using SID '%s', determine the objectGUID to search for group using "
        "its GUID.",
        text.c_str());
    const ADObject found = find(group, *getUserAndGroupAttributes(), defaultOps);
    if (isUsable(found)) return found.guid().toDN();
    LOG(logger, WARN, "Can't find group memberships for %s", text.c_str());
    return {};
}

void GroupWalk::loadParentGroupsByScope(const std::string& member, uint32_t scope, int depth) {
    if (depth >= MAX_DEPTH) {
        LOG(logger, WARN, "group parentage limit exceeded for %s", m_user.dn().c_str());
        return;
    }
    const BindingPtr joined = dcBinding();
    if (scope == GROUP_TYPE_DOMAIN_LOCAL) return loadParentGroups(*joined, member, scope, depth);

    // A scope that gets here comes from `ANY_SCOPE` or `scopesAbove` and has the domain-local and
    // the universal bit. Therefore only the global bit is tested below.
    const BindingPtr own = getBinding(DN::domainFromDN(m_user.dn()));
    const uint32_t global = scope & GROUP_TYPE_GLOBAL;
    // When the user is in the joined domain, one search covers both scopes.
    if (own == joined) {
        loadParentGroups(*joined, member, GROUP_TYPE_DOMAIN_LOCAL | global, depth);
    } else {
        loadParentGroups(*joined, member, GROUP_TYPE_DOMAIN_LOCAL, depth);
        if (global) loadParentGroups(*own, member, global, depth);
    }
    // A domain in mixed mode has no universal security groups.
    if (!own->isMixedDomain()) loadParentGroups(*gcBinding(), member, GROUP_TYPE_UNIVERSAL, depth);
}

void GroupWalk::loadParentGroups(VEDezurBinding& binding, const std::string& member, uint32_t scope,
                                 int depth) {
    const std::string name = m_user.getString(PN::AD_SAMACCOUNTNAME);
    if (depth == 0)
        LOG(logger, DEBUG, "Starting search for %s groups with member %s for user %s",
            groupScopeNames(scope).c_str(), member.c_str(), name.c_str());

    const bool isCatalog = binding.getFlags();
    const std::string filter = parentsFilter(member, scope);
    const AttrList attributes = getGroupAttributes();
    ADObjectList parents =
        isCatalog
            ? searchGCorDC(filter, {}, *getMinimalAttrs(), *attributes, m_ops)
            : binding.search({.filter = filter, .attributes = *attributes, .paged = true}, m_ops);
    fixGroupList(m_user, parents);

    for (const ADObject& group : parents) {
        // The SID is inserted before the climb. If A is in B and B is in A, the second arrival at
        // A finds it there and stops.
        if (!m_groups.insert(group.sid().toMSString()).second) continue;
        LOG(logger, DEBUG, "%s is a member of %s, searching for parent %s groups (%d)",
            name.c_str(), group.dn().c_str(), groupScopeNames(scope).c_str(), depth + 1);
        // The catalog is asked for universal groups only, so the type is known without reading it
        // from the result.
        const uint32_t type = isCatalog ? GROUP_TYPE_UNIVERSAL : groupTypeOf(group);
        loadParentGroupsByScope(group.guid().toDN(), scopesAbove(type), depth + 1);
    }
}

}  // namespace zorv
