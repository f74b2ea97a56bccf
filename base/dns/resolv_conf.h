// The resolver configuration of the host, /etc/resolv.conf. Read afresh on every call; a missing
// file is an empty one.
#pragma once

#include <string>
#include <vector>

namespace zorv {

struct GenericDNSConfig {
    // The "nameserver" values in the order of the file.
    static std::vector<std::string> readConfig();
};

struct ResolvDomains {
    std::string domain;
    std::string search;  // separated by blanks
};
ResolvDomains readResolvDomainSearch();

}  // namespace zorv
