// Tells whether a user is in one group. Two cached lists know that: the user's list of groups and
// the group's list of members. Asking the directory costs a Kerberos exchange for each user, or a
// few searches for each group, so it is asked only when the lists can't tell.
#pragma once

#include "base/object/object.h"

namespace zorv {

// Whether a membership counts that comes only from a distribution group which is nested in the
// group. Controllers leave it out of the user's token, and at many sites the users themselves may
// join such groups.
enum class NestedDistribution { counts, ignored };

// Returns whether the user belongs to `group`, through nested groups or as the user's primary group
// too. Overrides don't matter. Throws when the directory is needed and can't be asked.
bool isInGroup(const ADObject& user, const ADObject& group, NestedDistribution nested);

}  // namespace zorv
