// The three allow lists of the automatic zone: `auto.schema.allow.users`,
// `auto.schema.allow.groups` (groups whose members are admitted) and `auto.schema.groups` (visible
// groups). An empty list imposes no restriction.
#pragma once

#include "base/foundation/properties.h"
#include "base/zones/ext_schema.h"

namespace zorv::autozone {

// The operations may look up groups and their members, and throw when that fails.
class AllowLists final {
public:
    // Reads the lists from the current configuration. Throws ConfFileException while a list's file
    // cannot be trusted or read, so that a lost list admits no account.
    AllowLists();

    bool restrictsUsers() const { return !m_users->empty() || !m_groupsOfUsers->empty(); }
    bool restrictsGroups() const { return !m_groups->empty(); }

    // Returns whether `account` may have a Unix identity. Objects other than users and groups are
    // always allowed.
    bool isObjectAllowed(const ADObject& account, CacheOps ops) const;
    // Returns whether `auto.schema.allow.groups` names `group`.
    bool admitsMembersOf(const ADObject& group) const;

    // These fetch the allowed users, or the visible groups, into the cache. They stop after `limit`
    // accounts; 0 means no limit.
    void populateUsers(int limit, const ExtSchema::PopulateObserver& observer) const;
    void populateGroups(int limit, const ExtSchema::PopulateObserver& observer) const;

    // Expires all objects that were cached before the lists last changed, in this run or an earlier
    // one, so that each account is checked against the new lists. Does nothing outside the daemon.
    void expireEarlierDecisions() const;

    // Compares the identity of the lists, not their contents. A reload of the configuration creates
    // new lists.
    friend bool operator==(const AllowLists&, const AllowLists&) = default;

private:
    ValueListPtr m_users;
    ValueListPtr m_groupsOfUsers;
    ValueListPtr m_groups;
};

// Refreshes the group's list of member SIDs and its list of Unix member names, which fetches the
// members. Returns false when the agent is disconnected.
bool getUsersInGroup(const ADObject& group);

}  // namespace zorv::autozone
