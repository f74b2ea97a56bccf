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
    // A global catalog may not have the attributes of a TDO.
    bool hasTrustAttributes = true;
};
using TrustObjects = std::vector<TrustObject>;

// Throws when the object's DN or SID is malformed.
TrustObject readTrustObject(const ADObject& object);
// Leaves out malformed objects, and application partitions, which look like domains.
TrustObjects readTrustObjects(const ADObjectList& objects);

// The domain whose directory holds the entry's object, in upper case; empty when the DN names none.
std::string holdingDomain(const DomainInfo& entry);

// Whether one of the objects is that of the domain `name` itself.
bool hasDomainObject(const TrustObjects& objects, const std::string& name);

// Removes from `objects`, which came from another forest, those whose DN lies in a domain of
// `ownForest`. They are forged, and would pass for the word of our own administrators.
void dropForgedObjects(TrustObjects& objects, const TrustObjects& ownForest);

enum class TrustVerdict { keep, skip, couldNotAsk };

// Whether a TDO stays out of the domain list: because it is disabled, of an unsupported type,
// another domain's external trust, a duplicate of a domain object among `forest`, or because DNS
// doesn't know its domain.
TrustVerdict skipDomainOrTrust(const DomainInfo& trust, const TrustObjects& forest);

}  // namespace zorv
