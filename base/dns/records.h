// The results of DNS look-ups.
//
// A look-up that returns one of the pointers below has three answers, or it fails:
//
//   null                         there is no such name
//   no addresses, or no records  the name exists, but has no records of that type
//   anything else                found
//   an exception                 DNSUnavailableException: no DNS server answers at all
//                                TryAgainException: servers answer, but can't tell about this name
//                                TimeoutException: the caller's deadline came first
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace zorv {

struct Hostent {
    std::string name;
    std::vector<std::string> aliases;
    std::vector<std::string> addresses;  // dotted IPv4 texts
};
using HostentPtr = std::shared_ptr<const Hostent>;

// Whether the look-up found the host and at least one address of it.
inline bool hasAddresses(const HostentPtr& host) { return host && !host->addresses.empty(); }

struct SrvRecord {
    std::string target;
    uint16_t port = 0;
    uint16_t priority = 0;
    uint16_t weight = 0;
    // The target's addresses, if the server sent them along. Often it sends none.
    std::vector<std::string> addresses;
};
using SrvRecords = std::vector<SrvRecord>;
using SrvRecordsPtr = std::shared_ptr<const SrvRecords>;

}  // namespace zorv
