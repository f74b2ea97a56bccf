/*
 * Sorts failures by the domain that the exception names; one that names no domain is never put
 * down to another domain.
 */
#include "base/directory/outages.h"

#include "base/directory/slots.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/text.h"

namespace zorv {

bool isOwnDomain(std::string_view domain) {
    return equalNoCase(domain, joinedDomainName()) || isZoneDomainSlot()(upper(domain));
}

bool isOtherDomainsFailure(const ZORVException& error) {
    return !error.domain().empty() && !isOwnDomain(error.domain());
}

}  // namespace zorv
