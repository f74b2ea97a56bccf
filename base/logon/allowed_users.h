// The users that allow lists of the configuration name and deny lists don't.
#pragma once

#include <set>

#include "base/foundation/guid.h"

namespace zorv {

// The keys of one list of users and one list of groups.
struct UserListKeys {
    const char* users;
    const char* groups;
};

// Returns the GUIDs of the users that are allowed and not denied. A group stands for its Unix
// users, and "all@zone" for every user of the zone. Failures are logged; `operation` says there
// what the users are wanted for.
//
// What isn't known for sure stays as in `last`, the previous answer: nobody is added unless all
// denied users are known, and nobody is removed for missing from an incomplete allow list.
std::set<Guid> getAllowedUsers(const UserListKeys& allow, const UserListKeys& deny,
                               const std::set<Guid>& last, const char* operation);

}  // namespace zorv
