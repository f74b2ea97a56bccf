// Edits the parts of krb5.conf that the agent maintains: the default realm, the KDCs of each known
// realm, the mapping of names to realms, and the library's defaults. All other lines are kept.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/kerberos/krb5_conf_text.h"

namespace zorv {

class Krb5ConfEditor final {
public:
    explicit Krb5ConfEditor(const std::string& defaultRealm);

    // Realms are written in upper case, hosts and domains in lower case. An argument that is not a
    // DNS name is skipped with a warning: the names are untrusted input, and a line feed in a name
    // could make the library load a module.

    // Maps a host name, or all hosts in ".domain", to a realm.
    void setDomainRealm(const std::string& name, const std::string& realm);
    // Appends a KDC to the realm's list. The list replaces everything in the realm's block except
    // comments.
    void addServer(const std::string& realm, const std::string& host);
    // Adds a KDC in front of the servers in the realm's existing block. No block is created for it.
    void addExtraServer(const std::string& realm, const std::string& host);

    // Returns the new text of the file, given its current text.
    std::string edit(std::string_view text) const;

private:
    using Servers = std::map<std::string, std::vector<std::string>>;

    void addTo(Servers& servers, const std::string& realm, const std::string& host);

    void updateLibDefaultsSection(ConfEntries& entries) const;
    void updateDomainRealmSection(ConfEntries& entries) const;
    void updateRealmSection(ConfEntries& entries) const;
    void updatePluginSection(ConfEntries& entries) const;

    const std::string m_defaultRealm;
    std::map<std::string, std::string> m_domainRealm;
    Servers m_realmKdcs;
    Servers m_realmExtraServers;
};

}  // namespace zorv
