// The lists that say who is in a group, while they are built and in the group's attributes.
#pragma once

#include <string>
#include <vector>

#include "base/cache/object_helper.h"
#include "base/object/object.h"

namespace zorv {

// The log of everything that concerns a group's members.
inline constexpr char GROUP_LOG[] = "base.objecthelper.group";

// The side that a fetch with these flags is for.
inline MemberSide sideOf(CacheOps ops) {
    return has(ops, CacheOps::unprepared) ? MemberSide::directory : MemberSide::unixNames;
}

struct MemberLists {
    using List = std::vector<std::string>;

    // The directory side.
    List sids{};
    List subGroups{};
    // The Unix side.
    List names{};
    List principalKeys{};
    List overriddenNames{};
    // The state of the directory that the lists were built from: for the group and for each nested
    // group its uSNChanged, a colon and its DN.
    List sources{};

    // The lists that the group has for a fetch of that side.
    static MemberLists of(const ADObject& group, MemberSide side);

    // Adds a user or a computer.
    void add(const ADObject& member, MemberSide side);
    void addSource(const ADObject& group);
    void merge(const MemberLists& nested);
    // Sorts each list and drops its duplicates.
    void normalize();
};

// Whether the group has the members' list of that side, be it empty.
bool hasMemberList(const ADObject& group, MemberSide side);
// Whether the group tells what that list was built from. It no longer does once the group was read
// anew and found changed.
bool hasSources(const ADObject& group, MemberSide side);

// Writes the lists into the group and stamps them as fresh; with `CacheOps::store` also in the
// cache. The lists of the Unix side are written only for that side.
void updateGroupMembersAttr(const ADObject& group, const MemberLists& lists, MemberSide side,
                            CacheOps ops);
// Stamps the lists that the group has.
void markMembersAcquired(const ADObject& group, MemberSide side, CacheOps ops);

// Whether the directory can tell that a group's lists are still right. It can't when that is
// switched off, nor of primary groups, which gain members without changing.
bool canCheckForChanges();
// Asks the directory whether the group or a nested one has changed since the lists of that side
// were built. True also when there is any doubt.
bool subGroupsNeedRefresh(const ADObject& group, MemberSide side);

// Builds the Unix side anew from the cached members that are visible now, without a search.
// Returns false, and changes nothing, when the cache can't tell: a listed member has left the
// cache, an override sets the members of a nested group, or a member's roles are not known.
bool updateGroupUsersVisibility(const ADObject& group, CacheOps ops);

}  // namespace zorv
