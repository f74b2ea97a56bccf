// The domains and controllers that the configuration forbids this host to use.
#pragma once

#include <string_view>

#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// Whether the configuration excludes `domain`. The joined domain is never blocked. Throws
// ConfFileException while the file behind one of the domain lists is refused as unsafe.
bool isDomainBlocked(std::string_view domain);

// Whether the controller `dc` may not be used for `domain`: it matches `dns.block`, or
// `dns.dc.DOMAIN` (for global catalogs `dns.gc.DOMAIN`) lists only other servers.
bool isDCBlocked(std::string_view dc, std::string_view domain, ServiceType service,
                 Deadline deadline = Deadline::never());

// Whether the domain has a directory that this host can read. False for MIT realms and for
// outbound-only trusts, which only issue tickets.
bool isDirectoryDomain(std::string_view domain);

}  // namespace zorv
