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

// Selects all group profiles, and the user profiles that have a visible role. `assignments` is
// empty when the roles could not be read. A profile that `findFault` rejects is logged and skipped,
// and holds back strict mode. No profile can remove, disable or renumber a user whose uid in
// /etc/passwd is 0.
ZoneAccounts selectZoneAccounts(const ZoneProfiles& profiles,
                                const std::optional<sam::LocalAccountAssignments>& assignments,
                                const LocalAccountFiles& files);

// Returns the profile's values for the extended attributes in `attributes`, keyed by zone
// attribute, with the values of a list joined by commas. Only platforms whose accounts carry
// extended attributes need this.
std::map<std::string, std::string> setupExtendedAttrsEx(const ADObject& profile,
                                                        const ExtAttrMap& attributes);

}  // namespace zorv
