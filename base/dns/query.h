// DNS queries. They are answered from the cache, else by the first server that can.
#pragma once

#include <string_view>

#include "base/dns/records.h"
#include "safe/deadline.h"

namespace zorv {

// Whether `text` is a dotted IPv4 address with all four numbers.
bool isIPv4Address(std::string_view text);

enum class CacheUse : bool { bypass, read };

// Whether a host with several addresses is reduced to the first address that accepts connections.
// When no address does, all of them stay.
enum class RouteCheck : bool { no, yes };

// The addresses of the host `name`. records.h describes the results and exceptions of these
// queries.
HostentPtr queryHost(std::string_view name, RouteCheck routeCheck,
                     Deadline deadline = Deadline::never(), CacheUse cache = CacheUse::read);

// The name of a dotted IPv4 address; null when it has none.
HostentPtr queryPtr(std::string_view address, Deadline deadline = Deadline::never(),
                    CacheUse cache = CacheUse::read);

// The SRV records of a name such as "_ldap._tcp.example.com", in the order of the answer.
SrvRecordsPtr querySrvRecords(std::string_view name, Deadline deadline = Deadline::never(),
                              CacheUse cache = CacheUse::read);

}  // namespace zorv
