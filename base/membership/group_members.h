// The members of a group, those of its nested groups included. They stand in attributes of the
// group's object, each sorted and without duplicates:
//
//   the directory side     "_ExpandedADMembers"  the SIDs of all users and computers
//                          "_SubGroups"          the DNs of all nested groups
//   the Unix side          "_Members"            the Unix names of the members that have one
//                          "_MembersDN"          their principal keys (`getPrincipalKey`)
//                          "_MembersOvrd"        the names that overrides have replaced
//
// Of `ops`, `store` writes the lists into the cache, `refresh` fetches them even when no group has
// changed, and `unprepared` asks for the directory side alone. A fetch that fails leaves the
// lists and their times as they were. All of this may look up other objects: hold no lock over a
// call.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/cache/object_helper.h"
#include "base/object/object.h"

namespace zorv {

class Gate;

enum class MemberState { upToDate = 0, missing = 1, expired = 2 };
// What the group's lists of that side are worth. Asks nobody.
MemberState _chkMemberRefresh(const ADObject& group, CacheOps ops, MemberSide side);

// What a look-up calls. Missing lists are fetched at once, behind `gate` if there is one; expired
// lists are left to the queue "bg-SECOND" if that exists. Returns false when the group still has no
// lists, because the directory could not be asked.
bool checkMembershipRefresh(const ADObject& group, CacheOps ops,
                            MemberSide side = MemberSide::unixNames, Gate* gate = nullptr);

enum class MemberFetch {
    rebuilt,
    // The directory says that neither the group nor a nested one has changed.
    unchanged,
    // The lists aren't the directory's to give: the group is a user's private one, an override sets
    // its members, or the automatic schema does.
    notApplicable,
    // The agent is disconnected, or the fetch failed.
    couldNotAsk,
};

// Fetches the lists now. Logs failures in place of throwing them.
MemberFetch refreshGroupUsers(const ADObject& group, CacheOps ops);
// The same without asking the schema first; throws what the directory's failure was.
MemberFetch fetchGroupUsers(const ADObject& group, CacheOps ops);

// Has "bg-SECOND" refresh the cached group. Returns false when there is no such queue.
bool scheduleMemberRefresh(const ADObject& group, CacheOps ops);

// Returns the group with that DN, with lists that are fresh if the directory answers. The DN may be
// that of a foreign security principal. The result is not usable (`isUsable`) when there is no such
// group. Throws when the group or its lists can't be had.
ADObject fetchGroupMembersDN(const std::string& dn, CacheOps ops);

// Fills "_Computers" with the lower-case host names of the group's computers, nested groups
// included. Throws when the directory fails, and then "_Computers" is as it was.
void fetchGroupComputers(const ADObject& group, CacheOps ops);

}  // namespace zorv
