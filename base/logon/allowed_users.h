// Resolves the allow and deny lists of the configuration to a set of users.
#pragma once

#include <set>

#include "base/foundation/guid.h"

namespace zorv {

// The configuration keys of a list of users and a list of groups.
struct UserListKeys {
    const char* users;
    const char* groups;
};

// Returns the GUIDs of the users that are allowed and not denied. A group stands for its Unix
// users, and "all@zone" for every user of the zone. Failures are logged, and `operation` says in
// those messages what the users are needed for.
//
// `last` is the previous result, and decides where a list can't be resolved completely: while the
// deny lists are incomplete no user is added, and while the allow lists are incomplete no user is
// removed for missing from them.
std::set<Guid> getAllowedUsers(const UserListKeys& allow, const UserListKeys& deny,
                               const std::set<Guid>& last, const char* operation);

}  // namespace zorv
