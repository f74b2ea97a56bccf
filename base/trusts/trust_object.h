// Domain objects and trusted-domain objects (TDOs), and which TDOs belong in the domain list.
#pragma once

#include <string>
#include <vector>

#include "base/domains/domain_list.h"
#include "base/object/object.h"

namespace zorv {

// One object that a trust search has found.
struct TrustObject {
    DomainInfo info;
    // True for the object of a domain itself, false for a TDO.
    bool isDomainObject = false;
    // False when the object came without "trustAttributes", as a TDO from a global catalog may.
    bool hasTrustAttributes = true;
};
using TrustObjects = std::vector<TrustObject>;

// Converts an object that a trust search has found. Throws when its DN or SID is malformed.
TrustObject readTrustObject(const ADObject& object);
// Converts all objects, leaving out malformed ones and application partitions, which look like
// domains.
TrustObjects readTrustObjects(const ADObjectList& objects);

// The domain whose directory holds the entry's object, in upper case; empty when the DN names none.
std::string holdingDomain(const DomainInfo& entry);

// Whether `objects` contains the domain object of the domain `name`; a TDO for it doesn't count.
bool hasDomainObject(const TrustObjects& objects, const std::string& name);

// Removes from `objects`, which came from another forest, those whose DN lies in a domain of
// `ownForest`. They are forged, and would pass for the word of our own administrators.
void dropForgedObjects(TrustObjects& objects, const TrustObjects& ownForest);

enum class TrustVerdict { keep, skip, couldNotAsk };

// Decides whether a TDO belongs in the domain list. It is skipped when it is disabled, of an
// unsupported type, an external trust of another domain or a duplicate of a domain object in
// `forest`, or when DNS doesn't know its domain. The verdict is `couldNotAsk` when DNS doesn't
// answer.
TrustVerdict skipDomainOrTrust(const DomainInfo& trust, const TrustObjects& forest);

}  // namespace zorv
