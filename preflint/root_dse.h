// What a controller says about itself and its domain to anybody who asks.
#pragma once

#include <string>
#include <vector>

namespace preflint {

struct RootDse {
    // Empty as long as it wasn't read. In lower case.
    std::string domain;
    // The controller's full name in DNS.
    std::string hostName;
    // Why the root DSE could not be read; empty when it was.
    std::string failure;
    // The root domain of the forest.
    std::string forest;
    // None of the three levels is there.
    bool noFunctionalLevels = false;
    // The controller's, and the one that it assigns to this host.
    std::string dcSite;
    std::string clientSite;
};

// From the first of the controller's addresses where that works. What could not be read is empty.
RootDse readRootDse(const std::string& host, const std::vector<std::string>& addresses);

}  // namespace preflint
