// Translates between the NetBIOS names of domains (CORP) and their DNS names (CORP.TEST).
#pragma once

#include <iosfwd>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zorv {

// The source of a pair of names, from the least to the most trusted.
enum class NtlmNameSource { trustedForest, ownForest, configuration };

// The class is thread-safe.
class NtlmDomainMap final {
public:
    // Adds the pair unless a name is empty. It replaces an existing pair only if that came from the
    // same or a less trusted source, so that another forest can't claim the NetBIOS name of one of
    // our domains.
    void addMap(std::string_view adName, std::string_view ntlmName, NtlmNameSource source);
    // Adds the pairs "DNS name:NetBIOS name" of `quorad.ntlm.domains`.
    void loadDomainsFile();
    void clear();

    // Translate a name, given in any case, and return the other name in upper case; empty when the
    // name is not known.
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
