// Fetches the members of a group, including the members of nested groups. They are stored in these
// attributes of the group object, each sorted and without duplicates:
//
//   the directory side     "_ExpandedADMembers"  the SIDs of all users and computers
//                          "_SubGroups"          the DNs of all nested groups
//   the Unix side          "_Members"            the Unix names of the members that have one
//                          "_MembersDN"          their principal keys (`getPrincipalKey`)
//                          "_MembersOvrd"        the names that overrides have replaced
//
// In `ops`, `store` writes the lists into the cache, `refresh` fetches them even when no group has
// changed, and `unprepared` fetches only the directory side. A fetch that fails leaves the lists
// and their times as they were. These functions look up other objects, so do not hold a lock while
// calling them.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/cache/object_helper.h"
#include "base/object/object.h"

namespace zorv {

class Gate;

enum class MemberState { upToDate = 0, missing = 1, expired = 2 };
// Returns whether the group's lists of that side are up to date, missing or expired. It does not
// ask the directory.
MemberState _chkMemberRefresh(const ADObject& group, CacheOps ops, MemberSide side);

// Makes sure that the group has member lists; look-ups call this. Missing lists are fetched at
// once, inside `gate` if one is given. Expired lists are refreshed on the queue "bg-SECOND", or at
// once without that queue. Returns false when the group still has no lists, because the directory
// could not be asked.
bool checkMembershipRefresh(const ADObject& group, CacheOps ops,
                            MemberSide side = MemberSide::unixNames, Gate* gate = nullptr);

enum class MemberFetch {
    rebuilt,
    // The directory says that neither the group nor a nested one has changed.
    unchanged,
    // The members do not come from the directory: the group is a user's private group, or the
    // automatic schema sets its members.
    notApplicable,
    // The agent is disconnected, or the fetch failed.
    couldNotAsk,
};

// Fetches the lists now, unless the automatic schema supplies them. Failures are logged.
MemberFetch refreshGroupUsers(const ADObject& group, CacheOps ops);
// Fetches the lists now, whatever the schema is. Throws when the directory fails.
MemberFetch fetchGroupUsers(const ADObject& group, CacheOps ops);

// Queues a refresh of the cached group's members on "bg-SECOND". Returns false when that queue does
// not exist or takes no more work.
bool scheduleMemberRefresh(const ADObject& group, CacheOps ops);

// Returns the group with that DN, after refreshing its member lists if they are expired and the
// directory answers. The DN may be that of a foreign security principal. `isUsable` is false for
// the result when there is no such group. Throws when the group can't be looked up, or has no lists
// and they can't be fetched; `ZORVException::domain` then names the domain that didn't answer.
ADObject fetchGroupMembersDN(const std::string& dn, CacheOps ops);

// Fills "_Computers" with the lower-case host names of the group's computers, nested groups
// included. Throws when the directory fails, and then "_Computers" is as it was. Returns false when
// only another domain than the host's own can't be asked: "_Computers" is then as it was too, but
// if there was none, it gets the computers of the other domains.
bool fetchGroupComputers(const ADObject& group, CacheOps ops);

}  // namespace zorv
