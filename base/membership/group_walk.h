// Finds a user's groups by searching upwards: the groups that have the user as a member, then the
// groups that have those. Domain-local groups are looked for in the joined domain, global ones in
// the user's domain, and universal ones in the global catalog.
//
// A search that fails ends the walk with its exception, since the result would be short.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/directory/bindings.h"

namespace zorv {

class GroupWalk final {
public:
    using Sids = std::set<std::string>;

    // Remembered searches serve the walk, unless `ops` has `refresh` or `forced`.
    GroupWalk(ADObject user, CacheOps ops);

    // Whether the user belongs to another forest, and so is in our groups as a foreign security
    // principal.
    bool isForeignUser() const;

    // The whole walk. Of a foreign user it finds the groups in the joined domain only.
    void findAllGroups();

    // Adds groups that are known already, without looking for their parents.
    void add(const std::vector<std::string>& sids) { m_groups.insert(sids.begin(), sids.end()); }
    // Adds the joined domain's domain-local groups that hold the user or one of the groups so far.
    void findDomainLocalGroups();
    // The same for a foreign user.
    void findAllGroupsForForeignUser();

    const Sids& groups() const { return m_groups; }
    // The groups whose parents were not looked for because they could not be found themselves.
    const Sids& unknownSids() const { return m_unknown; }

private:
    // `member` is "<GUID=...>" or "<SID=...>", and `scope` the GROUP_TYPE bits of the groups that
    // it can be a member of.
    void loadParentGroupsByScope(const std::string& member, uint32_t scope, int depth);
    void loadParentGroups(VEDezurBinding& binding, const std::string& member, uint32_t scope,
                          int depth);
    // How the joined domain's groups name the group as a member; empty when there is no such group.
    std::string memberReference(const SID& group);
    void walkFromForeignPrincipals(const std::vector<std::string>& sids);
    std::string parentLink() const;

    const ADObject m_user;
    const CacheOps m_ops;
    Sids m_groups;
    Sids m_unknown;
};

// "local|global|universal", as far as the GROUP_TYPE bits are set.
std::string groupScopeNames(uint32_t scope);

}  // namespace zorv
