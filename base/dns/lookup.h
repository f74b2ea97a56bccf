// The one host lookup of the system: /etc/hosts, then DNS, then the host's own names.
#pragma once

#include <string>
#include <string_view>

#include "base/dns/query.h"

namespace zorv {

enum class LookupBy : bool { name, address };

// Looks up `key`: a host name, or a dotted IPv4 address whose name is wanted. A name without a dot
// is also tried in the search domains. Throws only when DNS could not be asked and no other source
// knows the key.
HostentPtr IntegratedLookup(std::string_view key, LookupBy by, RouteCheck routeCheck,
                            Deadline deadline = Deadline::never());

// Looks up a name as administrators write it in the configuration: first as it stands, unless
// `skipPlain` is set, then in each search domain.
HostentPtr searchDomainLookup(std::string_view name, bool skipPlain, RouteCheck routeCheck,
                              Deadline deadline = Deadline::never());

// Looks only in /etc/hosts, whose IPv6 lines are skipped. Null when no line matches.
HostentPtr EtcHostsLookup(std::string_view key, LookupBy by);
// Knows only "localhost", and this host's short name with the addresses of its interfaces.
HostentPtr LocalIFLookup(std::string_view key, LookupBy by);

// The name of a dotted IPv4 address, from DNS and in lower case. Empty when DNS knows no name.
std::string FindPtrFromDns(std::string_view address, Deadline deadline = Deadline::never());

// The canonical name of the host in lower case; empty when the host is unknown.
std::string canonicalHostName(std::string_view name, Deadline deadline = Deadline::never());

}  // namespace zorv
