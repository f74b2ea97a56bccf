// The host's resolver configuration, /etc/resolv.conf. It is read at every call; a missing file
// counts as empty.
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
// The values of the last "domain" line and of the last "search" line.
ResolvDomains readResolvDomainSearch();

}  // namespace zorv
