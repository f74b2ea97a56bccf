// Keeping the host's krb5.conf in step with the domains that it knows.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

namespace zorv {

using NamesByRealm = std::map<std::string, std::vector<std::string>>;

struct KnownDomains {
    // Under which this host joined, and the domain that it joined.
    std::string hostName;
    std::string domain;
    // The controller of that domain that is in use; it comes first.
    std::string preferredDc{};
    // The domains whose controllers belong in the file, each with the host's site in it.
    std::vector<std::pair<std::string, std::string>> domainSites{};
    NamesByRealm altUpnSuffixes{};
    // The UPN suffixes of trusted forests. Every other mapping of such a name takes precedence.
    NamesByRealm foreignUpnSuffixes{};
    // Controllers to put before those that the file has for a realm.
    NamesByRealm extraServers{};
};

// Writes the file unless it has all that already; ".1" and ".2" are its last two versions, and
// ".pre_vxq" is the one before the first change. Throws IOException when it can't be written and
// BadDataException when it is malformed; it is then as it was. Does nothing when
// `quorad.krb5.autoedit` is false.
void updateKrb5Conf(const KnownDomains& known);

bool krb5ConfExists();

}  // namespace zorv
