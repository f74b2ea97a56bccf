// The domain list: the domains of the agent's own forest, and the domains that it reaches through
// trusts.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/sid.h"

namespace zorv {

// The values of the attributes of a trusted-domain object (TDO), as in MS-ADTS 6.1.6.7.
enum class TrustDirection : int { disabled = 0, inbound = 1, outbound = 2, twoWay = 3 };
enum class TrustType : int { unknown = 0, downlevel = 1, uplevel = 2, mit = 3, dce = 4 };
inline constexpr int TRUST_QUARANTINED = 0x4;
inline constexpr int TRUST_FOREST_TRANSITIVE = 0x8;
inline constexpr int TRUST_WITHIN_FOREST = 0x20;
inline constexpr int TRUST_TREAT_AS_EXTERNAL = 0x40;

// The SID that stands in the entries of Kerberos realms, which have none of their own.
const SID& placeholderSid();

struct DomainInfo {
    // The DN of the TDO or of the domain object that the entry was made from.
    std::string dn{};
    // The DNS name, in upper case.
    std::string name{};
    // The domain's SID; empty for a domain that is known only because a zone has users from it.
    SID sid{};
    int trustAttributes = 0;
    TrustDirection trustDirection = TrustDirection::disabled;
    TrustType trustType = TrustType::unknown;
    // The NetBIOS name; empty when it is not known.
    std::string ntlmName{};
    // Whether the domain lies outside the local forest.
    bool foreign = false;
    // The site whose controllers this host prefers; empty when none is known.
    std::string site{};
    // The bytes of msDS-TrustForestTrustInfo. The trusts cache doesn't keep them.
    std::string forestTrustInfo{};

    friend bool operator==(const DomainInfo&, const DomainInfo&) = default;
};

// Whether the refresh that built a list found an outbound trust. It is unknown for a list from the
// trusts cache and for the empty list of a new agent.
enum class OutboundTrusts { unknown, some, none };

class DomainList final {
public:
    DomainList() = default;
    explicit DomainList(std::vector<DomainInfo> entries,
                        OutboundTrusts outbound = OutboundTrusts::unknown);

    // The first entry with that DNS name, in any case, or with that domain SID; null when there is
    // none. The pointer lives as long as the list.
    const DomainInfo* find(std::string_view name) const;
    const DomainInfo* find(const SID& domainSid) const;

    const std::vector<DomainInfo>& entries() const { return m_entries; }
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }
    size_t size() const { return m_entries.size(); }
    bool empty() const { return m_entries.empty(); }
    OutboundTrusts outboundTrusts() const { return m_outbound; }

private:
    std::vector<DomainInfo> m_entries;
    std::map<std::string, size_t> m_byName;
    std::map<SID, size_t> m_bySid;
    OutboundTrusts m_outbound = OutboundTrusts::unknown;
};
using DomainListPtr = std::shared_ptr<const DomainList>;

// Returns a snapshot of the current list; never null. Keep the pointer in a variable while
// iterating over the list.
DomainListPtr getDomainList();
void setDomainList(DomainList list);

}  // namespace zorv
