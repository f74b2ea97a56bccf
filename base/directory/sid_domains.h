// Maps SIDs to their domains. For a SID whose domain is not in the domain list, each of these
// functions may search the global catalog, and throws when that can't be asked.
#pragma once

#include <string>

#include "base/object/object.h"

namespace zorv {

// Returns the DNS name of the SID's domain in upper case, or an empty name when no domain has the
// SID. A well-known SID belongs to the joined domain.
std::string domainFromSID(const SID& sid);

// Whether the SID's domain is trusted by ours without trusting ours, so that we can't read it.
// `otherwise` is the answer for a domain that isn't known.
bool isOutBoundTrust(const SID& sid, bool otherwise);
// The same for the domain of a placeholder or of a foreign zone user. It is false for all other
// users.
bool isOutBoundTrust(const ADObject& user, bool otherwise);
// Whether the SID is of another forest, or of no known domain.
bool isForeignSid(const SID& sid);

// Whether `domain` is of another forest and yet gives one of its accounts or groups this SID of our
// forest. Its administrators can write any SID there, and the object would pass for the one of ours
// that has it. Controllers filter such SIDs out of tickets in the same way. False for a domain from
// which controllers accept them, as they do while accounts are being migrated.
bool isForgedSid(const SID& sid, const std::string& domain);

// Returns the key by which the authorization cache and the member lists of groups refer to a user
// or group. For an object of another forest it is "cn=" and the SID, otherwise the DN; always in
// lower case.
std::string getPrincipalKey(const ADObject& object);

}  // namespace zorv
