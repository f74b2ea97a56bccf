// The attribute msDS-TrustForestTrustInfo of a trusted-domain object (MS-ADTS 6.1.6.9.3).
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class TrustForestTrustInfo final {
public:
    // Parses the attribute's value. Throws BadDataException when `blob` is shorter than the header.
    // If any record is malformed, the list of suffixes is empty.
    explicit TrustForestTrustInfo(std::string_view blob);

    // The top-level names of the trusted forest, in the order of their records.
    const std::vector<std::string>& suffixes() const { return m_suffixes; }
    // Returns a diagnostic text that begins and ends with a line feed.
    std::string dump() const;

private:
    std::vector<std::string> m_suffixes;
};

}  // namespace zorv
