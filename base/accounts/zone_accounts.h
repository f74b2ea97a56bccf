// Turns the zones' profiles into the accounts that this host is to have.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/accounts/account_file.h"
#include "base/accounts/profiles.h"
#include "base/rights/answers.h"
#include "base/zones/ext_attr_map.h"

namespace zorv {

// All groups count, and the users that have a visible role; `assignments` is nothing when the roles
// could not be read. A profile that is not fit for a line is logged and left out, and makes the
// result incomplete. No profile removes, disables or renumbers a user whose uid in the file is 0.
ZoneAccounts selectZoneAccounts(const ZoneProfiles& profiles,
                                const std::optional<sam::LocalAccountAssignments>& assignments,
                                const LocalAccountFiles& files);

// For platforms whose accounts carry extended attributes: those of the map that the profile has, by
// zone attribute. The values of a list are joined by commas.
std::map<std::string, std::string> setupExtendedAttrsEx(const ADObject& profile,
                                                        const ExtAttrMap& attributes);

}  // namespace zorv
