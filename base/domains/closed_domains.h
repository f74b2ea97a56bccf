// Closed domains are never asked, and their accounts are not served, cached or not. A domain is
// closed when the configuration excludes it, or when a controller of ours has reported that its
// trust is gone. A domain that is merely down is not closed.
#pragma once

#include <set>
#include <string>
#include <string_view>

namespace zorv {

// Whether the domain, given in any case, is closed. The joined domain never is. Throws
// ConfFileException while the file behind one of the configured domain lists is refused as unsafe.
bool isClosedDomain(std::string_view domain);
// Whether the domain was closed because its trust is gone.
bool isTrustGone(std::string_view domain);

// Whether the configuration excludes any domain.
bool excludesDomains();

// Records the outcome of a search for trusts, and saves it for the next start: the trusts to `gone`
// no longer exist, and those to `found` do. All names are in upper case.
void recordTrusts(const std::set<std::string>& gone, const std::set<std::string>& found);

// Returns a text that changes when other domains may have become closed.
std::string closedDomainsDigest();

}  // namespace zorv
