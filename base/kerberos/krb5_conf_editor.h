// What this host keeps up to date in krb5.conf: its realm, the controllers of each realm it knows,
// and the library's defaults. All other lines stay as they are.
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

    // Realms are written in upper case, hosts and domains in lower case. Whatever is no such name
    // is left out with a warning: these come from the network, and here a line end could load a
    // module.

    // The realm of a host, or of all hosts in ".domain".
    void setDomainRealm(const std::string& name, const std::string& realm);
    // A controller, after those that were added before. They replace all that the realm's block has
    // but comments.
    void addServer(const std::string& realm, const std::string& host);
    // One to be put before those in the file, when the realm is there.
    void addExtraServer(const std::string& realm, const std::string& host);

    // The file's new text, from the one it has now.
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
