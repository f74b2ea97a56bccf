// Turns the values of a group's `member` attribute into objects, in few searches. Nested groups are
// returned but not expanded.
//
// These functions throw when a search fails, so they never return an incomplete result.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

struct DirectMembers {
    // The nested groups, and the users and computers that may have Unix data. A foreign security
    // principal is replaced by the account that it stands for.
    ADObjectList objects{};
    // The SIDs of the users and computers that have no zone data, and so were not fetched.
    std::vector<std::string> sids{};
};

// Reads all values of the group's `member` attribute from the directory, as extended DNs.
std::vector<std::string> readMemberValues(const ADObject& group);

// Finds the members that `values` name. With `CacheOps::unprepared` no zone data is read.
DirectMembers findDirectMembers(const ADObject& group, const std::vector<std::string>& values,
                                CacheOps ops);

// Adds the accounts that have `group` as their primary group; `member` does not list them.
void addPrimaryGroupUsers(const ADObject& group, DirectMembers& members, CacheOps ops);

}  // namespace zorv
