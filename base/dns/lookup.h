// The one host lookup of the system: /etc/hosts, then DNS, then the host's own names.
#pragma once

#include <string>
#include <string_view>

#include "base/dns/query.h"

namespace zorv {

enum class LookupBy : bool { name, address };

// `key`: a host name, or a dotted IPv4 address whose name is wanted. A name without a dot is also
// tried in the search domains. Throws only when nobody knows the key and DNS could not be asked.
HostentPtr IntegratedLookup(std::string_view key, LookupBy by, RouteCheck routeCheck,
                            Deadline deadline = Deadline::never());

// A name as users write it in a setting: as it stands unless `skipPlain`, then in each of the
// search domains.
HostentPtr searchDomainLookup(std::string_view name, bool skipPlain, RouteCheck routeCheck,
                              Deadline deadline = Deadline::never());

HostentPtr EtcHostsLookup(std::string_view key, LookupBy by);
HostentPtr LocalIFLookup(std::string_view key, LookupBy by);

// The name of a dotted IPv4 address in lower case; empty when DNS knows none.
std::string FindPtrFromDns(std::string_view address, Deadline deadline = Deadline::never());

// The official name in lower case; empty when the host is unknown.
std::string canonicalHostName(std::string_view name, Deadline deadline = Deadline::never());

}  // namespace zorv
