// Turns the values of a group's `member` into objects, with few searches. Nested groups are found
// but not opened.
//
// These functions throw when any member could not be asked for, so a result is never short.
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
    // The SIDs of the other users and computers, which were not worth fetching.
    std::vector<std::string> sids{};
};

// All values of the group's `member` as the directory has them now, as extended DNs.
std::vector<std::string> readMemberValues(const ADObject& group);

// With `CacheOps::unprepared` nobody's Unix data are wanted.
DirectMembers findDirectMembers(const ADObject& group, const std::vector<std::string>& values,
                                CacheOps ops);

// Adds the accounts whose primary group it is, which `member` leaves out.
void addPrimaryGroupUsers(const ADObject& group, DirectMembers& members, CacheOps ops);

}  // namespace zorv
