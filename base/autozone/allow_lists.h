// The three lists that narrow the automatic zone down. An empty list keeps nobody out.
#pragma once

#include "base/foundation/properties.h"
#include "base/zones/ext_schema.h"

namespace zorv::autozone {

// The operations may look up groups and their members, and throw when that fails.
class AllowLists final {
public:
    // The lists as they are configured now. Throws ConfFileException while the file of one cannot
    // be trusted or read, so that a lost list lets nobody in.
    AllowLists();

    bool restrictsUsers() const { return !m_users->empty() || !m_groupsOfUsers->empty(); }
    bool restrictsGroups() const { return !m_groups->empty(); }

    // Whether the account may have a Unix identity. True for objects that are no user or group.
    bool isObjectAllowed(const ADObject& account, CacheOps ops) const;
    // Whether `auto.schema.allow.groups` names the group.
    bool admitsMembersOf(const ADObject& group) const;

    // Fetch the accounts that the lists name, and the members of the groups of users, into the
    // cache. They stop after `limit` accounts unless that is 0.
    void populateUsers(int limit, const ExtSchema::PopulateObserver& observer) const;
    void populateGroups(int limit, const ExtSchema::PopulateObserver& observer) const;

    // In the daemon: expires all that was cached before the lists last changed, in this run or an
    // earlier one, so that each account is decided on again.
    void expireEarlierDecisions() const;

    // Compares which lists these are, not what they hold: a reload makes new ones.
    friend bool operator==(const AllowLists&, const AllowLists&) = default;

private:
    ValueListPtr m_users;
    ValueListPtr m_groupsOfUsers;
    ValueListPtr m_groups;
};

// Fetches both sides of the group's member lists anew, and with them its members. Returns false
// when the agent is disconnected.
bool getUsersInGroup(const ADObject& group);

}  // namespace zorv::autozone
