// Which domain a SID belongs to, and what follows from that. All of these may search the global
// catalog for a SID of a domain that is not in the domain list, and throw when it can't be asked.
#pragma once

#include <string>

#include "base/object/object.h"

namespace zorv {

// In upper case; the joined domain for a well-known SID. Empty when no domain has the SID.
std::string domainFromSID(const SID& sid);

// Whether the SID's domain is trusted by ours without trusting ours, so that we can't read it.
// `otherwise` is the answer for a domain that isn't known.
bool isOutBoundTrust(const SID& sid, bool otherwise);
// The same for a placeholder or a foreign zone user; false for all other users.
bool isOutBoundTrust(const ADObject& user, bool otherwise);
// Whether the SID is of another forest, or of no known domain.
bool isForeignSid(const SID& sid);

// The key under which the authorization cache and the member lists of groups name a user or group:
// "cn=" and the SID for one of another forest, or else the DN; in lower case.
std::string getPrincipalKey(const ADObject& object);

}  // namespace zorv
