// Finds a group's direct members in few searches. Nested groups are returned but not expanded.
//
// These functions throw when a search fails, except that `findDirectMembers` goes on without the
// members of another domain than the host's own, and names that domain in
// `MemberLists::missingDomains`.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/membership/member_lists.h"
#include "base/object/object.h"

namespace zorv {

// The accounts are held as the few values that the group's lists need, since a large group's
// accounts would take much memory as objects.
class DirectMembers final {
public:
    explicit DirectMembers(MemberSide side) : m_side(side) {}

    // Adds a nested group, a user or a computer.
    void add(const ADObject& member);
    // Adds a user or a computer that was not fetched.
    void add(const SID& account) { accounts.sids.push_back(account.toMSString()); }

    MemberLists accounts{};
    ADObjectList nestedGroups{};

private:
    const MemberSide m_side;
};

// Reads all values of the group's `member` attribute from the directory, as extended DNs.
std::vector<std::string> readMemberValues(const ADObject& group);

// Finds the members that `values` name. With `CacheOps::unprepared` no zone data is read. A foreign
// security principal is replaced by the account that it stands for. The last lists of `group` and
// of `topGroup`, in which it is nested, tell of the members whose domain can't be asked.
DirectMembers findDirectMembers(const ADObject& group, const ADObject& topGroup,
                                const std::vector<std::string>& values, CacheOps ops);

// Adds the accounts that have `group` as their primary group; `member` does not list them.
void addPrimaryGroupUsers(const ADObject& group, DirectMembers& members, CacheOps ops);

}  // namespace zorv
