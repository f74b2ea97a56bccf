// Reads a controller's root DSE anonymously, and its sites with an LDAP ping.
#pragma once

#include <string>
#include <vector>

namespace preflint {

struct RootDse {
    // The controller's domain, in lower case; empty when it could not be read.
    std::string domain;
    // The controller's full name in DNS.
    std::string hostName;
    // Why the root DSE could not be read; empty when it was.
    std::string failure;
    // The root domain of the forest.
    std::string forest;
    // True when the root DSE has no functional level of the domain, the forest or the controller.
    bool noFunctionalLevels = false;
    // The controller's own site, and the site that it assigns to this host.
    std::string dcSite;
    std::string clientSite;
};

// Reads from the first of `addresses` that answers. Members that could not be read are empty.
// `host` is only used in the diagnostics.
RootDse readRootDse(const std::string& host, const std::vector<std::string>& addresses);

}  // namespace preflint
