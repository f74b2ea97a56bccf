// Lists the servers of a service in a domain: from the configuration, else from DNS SRV records.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/locate/server_entry.h"
#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// The servers of `service` in the order of the DNS answer, limited to `site` when that isn't empty.
// Returns nothing when DNS lists no server that may be used, and an empty list when the
// configuration names servers of which none exists. Throws the exception of a failed DNS look-up.
std::optional<ServerList> PropLookup(ServiceType service, std::string_view domain,
                                     std::string_view site = {},
                                     Deadline deadline = Deadline::never());

// The configuration key that lists the domain's servers: "dns.dc.DOMAIN" or "dns.gc.DOMAIN".
std::string configuredServersKey(ServiceType service, std::string_view domain);

}  // namespace zorv
