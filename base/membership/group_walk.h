// Finds a user's groups by searching upwards: first the groups that have the user as a member, then
// the groups that have these groups as members, and so on. Domain-local groups are searched in the
// joined domain, global groups in the user's domain, and universal groups in the global catalog.
//
// A search that fails ends the walk with its exception, since the result would be incomplete.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/directory/bindings.h"

namespace zorv {

class GroupWalk final {
public:
    using Sids = std::set<std::string>;

    // The walk uses cached search results, unless `ops` has `refresh` or `forced`.
    GroupWalk(ADObject user, CacheOps ops);

    // Returns whether the user belongs to another forest. The joined domain's groups list such a
    // user as a foreign security principal.
    bool isForeignUser() const;

    // Finds all groups of the user. For a foreign user it finds only the joined domain's groups.
    void findAllGroups();

    // Adds groups that are known already, without looking for their parents.
    void add(const std::vector<std::string>& sids) { m_groups.insert(sids.begin(), sids.end()); }
    // Adds the joined domain's domain-local groups that contain the user or a group found so far.
    void findDomainLocalGroups();
    // Like `findDomainLocalGroups`, for a user of another forest.
    void findAllGroupsForForeignUser();

    const Sids& groups() const { return m_groups; }
    // Returns the SIDs of the groups that could not be found, so that their parents are unknown.
    const Sids& unknownSids() const { return m_unknown; }

private:
    // Add the groups that contain `member`, and their parents. `member` is "<GUID=...>" or
    // "<SID=...>", and `scope` has the GROUP_TYPE bits of the groups that can contain it.
    void loadParentGroupsByScope(const std::string& member, uint32_t scope, int depth);
    void loadParentGroups(VEDezurBinding& binding, const std::string& member, uint32_t scope,
                          int depth);
    // Returns the value by which the joined domain's groups list `group` in `member`, or an empty
    // string when the group is not found.
    std::string memberReference(const SID& group);
    void walkFromForeignPrincipals(const std::vector<std::string>& sids);
    std::string parentLink() const;

    const ADObject m_user;
    const CacheOps m_ops;
    Sids m_groups;
    Sids m_unknown;
};

// Returns the names of the GROUP_TYPE bits in `scope`, such as "local|universal", for the log.
std::string groupScopeNames(uint32_t scope);

}  // namespace zorv
