// A group's member lists: their form while they are built, and how they are stored in the group.
#pragma once

#include <string>
#include <vector>

#include "base/cache/object_helper.h"
#include "base/object/object.h"

namespace zorv {

// The log category for fetches of group members.
inline constexpr char GROUP_LOG[] = "base.objecthelper.group";

// Returns the side (see group_members.h) that a fetch with these flags builds.
inline MemberSide sideOf(CacheOps ops) {
    return has(ops, CacheOps::unprepared) ? MemberSide::directory : MemberSide::unixNames;
}

struct MemberLists {
    using List = std::vector<std::string>;

    // The directory side. `distributionSids` has the members who belong to the group only through a
    // nested distribution group, and `sids` all others.
    List sids{};
    List distributionSids{};
    List subGroups{};
    // The members of each nested group that is of another domain than the group it is in, for the
    // time when that domain can't be asked.
    List otherDomainsGroups{};
    // The Unix side.
    List names{};
    List principalKeys{};
    List overriddenNames{};
    // The versions of the groups that the lists were built from: "uSNChanged:DN" for the group and
    // for each nested group.
    List sources{};
    // The domains that could not be asked about some members, which the lists lack.
    List missingDomains{};

    // Reads the lists from the group's attributes; the Unix lists only if `side` is the Unix side.
    static MemberLists of(const ADObject& group, MemberSide side);

    // Adds a user or a computer.
    void add(const ADObject& member, MemberSide side);
    void addSource(const ADObject& group);
    // Adds the lists of a nested group.
    void merge(const MemberLists& nested, const ADObject& nestedGroup);
    // Adds a nested group with its lists to `otherDomainsGroups`.
    void remember(const MemberLists& nested, const ADObject& nestedGroup);
    // Adds a member that can't be asked about to the directory side, as the last lists of `group`
    // have it: an account, or a group that was remembered. Returns false when they have neither.
    bool addFromLastLists(const ADObject& group, const SID& member);
    // Sorts each list and drops its duplicates.
    void normalize();
};

// Returns whether the group has a member list for that side, even an empty one.
bool hasMemberList(const ADObject& group, MemberSide side);
// Returns whether the lists of that side lack members, because a domain could not be asked about
// them. Whoever is not on such a list may be a member all the same.
bool lacksMembers(const ADObject& group, MemberSide side);
// Throws if the lists of that side lack members. `ZORVException::domain` then names the domain that
// could not be asked.
void requireAllMembers(const ADObject& group, MemberSide side);
// Returns whether a group of that domain can bring accounts of our forest into a group of ours. One
// of another forest can't: only its domain-local groups hold our accounts, and they count only
// there.
bool mayHoldOurAccounts(const std::string& domain);
// Returns whether a group of that domain can bring `account` into a group of ours.
bool mayHoldAccount(const std::string& domain, const ADObject& account);
// Returns whether the directory side lacks members and `user` may be one of them.
bool mayLackMember(const ADObject& group, const ADObject& user);
// Throws that exception for the directory side, but only if `user` may be a missing member.
void requireMembershipKnown(const ADObject& group, const ADObject& user);
// Throws that exception. `domain` is empty when it is not known which domain could not be asked.
[[noreturn]] void throwMembersUnknown(const ADObject& group, const std::string& domain = {});
// Returns whether the lists of that side lack members whose domain may answer by now.
bool mayFindMissingMembers(const ADObject& group, MemberSide side);
// Returns whether the account with that SID is on the group's directory side only because of a
// nested distribution group. Controllers leave such memberships out of an account's token.
bool isDistributionMember(const ADObject& group, const std::string& sid);
// Returns whether the group still has the `sources` of that side. They are dropped when the group
// is read again and has changed. Incomplete lists have none, so that the next fetch builds them
// anew.
bool hasSources(const ADObject& group, MemberSide side);

// Writes the lists into the group and records the present time for them. With `CacheOps::store` the
// cached copy is updated too. The Unix lists are written only if `side` is the Unix side.
// Incomplete lists don't replace a complete directory side.
void updateGroupMembersAttr(const ADObject& group, const MemberLists& lists, MemberSide side,
                            CacheOps ops);
// Records the present time for the lists that the group already has.
void markMembersAcquired(const ADObject& group, MemberSide side, CacheOps ops);

// Returns whether an unchanged uSNChanged proves that a group's lists are still right. It does not
// when `quorad.group.membership.subgroup.usncheck` is off, or when members by primary group are
// listed, because these come and go without a change of the group.
bool canCheckForChanges();
// Asks the directory whether the group or a nested group has changed since the lists of that side
// were built. Also returns true when that can't be determined.
bool subGroupsNeedRefresh(const ADObject& group, MemberSide side);

// Rebuilds the Unix lists from the cached members that are visible now, without a search. Returns
// false and changes nothing when the cache is not enough: a listed member has left the cache, an
// override sets the members of a nested group, or a member's roles are unknown.
bool updateGroupUsersVisibility(const ADObject& group, CacheOps ops);

}  // namespace zorv
