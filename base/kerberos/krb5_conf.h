// Keeping the host's krb5.conf in step with the domains that it knows.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

namespace zorv {

using NamesByRealm = std::map<std::string, std::vector<std::string>>;

struct KnownDomains {
    // The name under which this host joined, and the joined domain.
    std::string hostName;
    std::string domain;
    // The controller of the joined domain that is in use. It is listed first.
    std::string preferredDc{};
    // The domains whose controllers belong in the file, each with the host's site in it.
    std::vector<std::pair<std::string, std::string>> domainSites{};
    NamesByRealm altUpnSuffixes{};
    // The UPN suffixes of trusted forests. Every other mapping of such a name takes precedence.
    NamesByRealm foreignUpnSuffixes{};
    // Controllers to list before the servers that the file already has for a realm.
    NamesByRealm extraServers{};
};

// Updates krb5.conf, unless it is up to date or `quorad.krb5.autoedit` is false. The last two
// versions are kept as "krb5.conf.1" and "krb5.conf.2", and the version before the first change as
// "krb5.conf.pre_vxq". Throws IOException when the file can't be written and BadDataException when
// it is malformed; the file is then unchanged.
void updateKrb5Conf(const KnownDomains& known);

// Whether the file that `quorad.krb5.conf.file` names exists.
bool krb5ConfExists();

}  // namespace zorv
