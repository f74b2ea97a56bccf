// Translates between the NetBIOS names of domains (CORP) and their DNS names (CORP.TEST).
#pragma once

#include <iosfwd>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zorv {

// Who says that two names belong together, from the least to the most trusted.
enum class NtlmNameSource { trustedForest, ownForest, configuration };

// All threads may use a map at once.
class NtlmDomainMap final {
public:
    // Adds the pair unless a name is empty. A pair replaces those of the same or of a less trusted
    // source only, so that no other forest can claim the NetBIOS name of one of our domains.
    void addMap(std::string_view adName, std::string_view ntlmName, NtlmNameSource source);
    // Adds the pairs "DNS name:NetBIOS name" of `quorad.ntlm.domains`.
    void loadDomainsFile();
    void clear();

    // Both take a name in any case and answer in upper case; empty when the name is not known.
    std::string getNtlmDomain(std::string_view adDomain) const;
    std::string getADDomain(std::string_view ntlmDomain) const;

    void dump(std::ostream& out) const;

private:
    struct Target {
        std::string name;
        NtlmNameSource source;
    };
    using Names = std::map<std::string, Target>;

    static bool put(Names& names, const std::string& key, Target target);
    std::string lookUp(const Names& names, std::string_view key) const;

    mutable std::mutex m_mutex;
    Names m_ntlmToAd;
    Names m_adToNtlm;
};

// The map of this process's agent.
NtlmDomainMap& ntlmDomainMap();

}  // namespace zorv
