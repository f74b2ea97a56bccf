// Placeholders are objects that the agent makes up for users of domains that ours trusts, but whose
// directory the agent may not read. They have the attribute "_FakeObject", and `DN::isFakeObjDN` is
// true for their DN.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/foundation/config_keys.h"
#include "base/object/object.h"

namespace zorv {

// Whether the object is a placeholder; false for a null object.
bool isPlaceholder(const ADObject& object);

// Returns the domain of an account or group, in upper case; empty when the object names none. The
// DN of a placeholder may lie in the joined domain, so its user principal name tells.
std::string homeDomain(const ADObject& object);

// When the groups of the user's own forest were last asked for, while they stand in "_groupSidList"
// because that forest is down. Absent otherwise.
inline constexpr char KNOWN_GROUPS_ACQUIRED[] = "_KnownGroupsAcquired";
// All that a logon or a search tells about the user's groups.
constexpr std::string_view DIRECTORY_GROUPS[] = {PN::ZORV_GROUPSIDLIST, PN::ZORV_MEMBERSHIPACQUIRED,
                                                 PN::ZORV_UPDATEMEMBERSHIPNEEDED,
                                                 KNOWN_GROUPS_ACQUIRED};
constexpr std::string_view SMARTCARD_GROUPS[] = {PN::ZORV_GROUPSIDLISTPKINIT,
                                                 PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME};
constexpr std::string_view TIME_LIMITED_GROUPS[] = {PN::ZORV_MSPAMTGTEXPIRETIME};
// Returns when the directory last told the groups of the user. While the forest of a foreign user
// is down, the list is renewed from what was known then. Returns 0 for a time in the future, which
// was taken before the clock was set back.
time_t groupsRead(const ADObject& user);

// Returns a placeholder for the user `name` of `domain`, and caches it when `ops` has `store`.
ADObject getForeignUser(std::string_view name, std::string_view domain, CacheOps ops);

// Returns the cached object that has the SID in its "sIDHistory" if there is one, else the result
// of `makeForeignObject`.
ADObject getForeignObject(const SID& sid, CacheOps ops);
// Returns the placeholder for a SID. Unless a valid one is cached, creates it, prepares it with its
// zone data and caches it. Returns null when the zone has no user for the SID. Throws when no
// placeholder is cached and the joined domain can't be reached.
ADObject makeForeignObject(const SID& sid, CacheOps ops);
// Removes the SID's placeholder from the cache.
void removeForeignObject(const SID& sid);

}  // namespace zorv
