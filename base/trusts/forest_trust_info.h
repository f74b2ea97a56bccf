// The attribute msDS-TrustForestTrustInfo of a trusted-domain object (MS-ADTS 6.1.6.9.3).
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class TrustForestTrustInfo final {
public:
    // Throws BadDataException when the bytes are too few for the header. With a malformed record
    // there are no suffixes at all.
    explicit TrustForestTrustInfo(std::string_view blob);

    // The top-level names of the trusted forest, in the order of their records.
    const std::vector<std::string>& suffixes() const { return m_suffixes; }
    // For people to read; begins and ends with a line feed.
    std::string dump() const;

private:
    std::vector<std::string> m_suffixes;
};

}  // namespace zorv
