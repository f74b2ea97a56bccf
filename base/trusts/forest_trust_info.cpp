#include "base/trusts/forest_trust_info.h"

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"

namespace zorv {

namespace {

constexpr size_t VERSION_SIZE = 4;
constexpr size_t FLAGS_AND_TIMESTAMP_SIZE = 12;
constexpr char TOP_LEVEL_NAME = 0;

// Removes `size` bytes from the front of `rest` and returns them.
std::string_view take(std::string_view& rest, size_t size) {
    if (size > rest.size())
        throw BadDataException("getByte buffer overrun in TrustForestTrustInfo", 0);
    const std::string_view bytes = rest.substr(0, size);
    rest.remove_prefix(size);
    return bytes;
}

uint32_t takeNumber(std::string_view& rest) { return readUint32LE(take(rest, 4).data()); }

// Returns the name in a record for a top-level name, and nothing for other records.
std::string_view readRecord(std::string_view& rest) {
    const size_t length = takeNumber(rest);
    take(rest, FLAGS_AND_TIMESTAMP_SIZE);
    if (take(rest, 1).front() == TOP_LEVEL_NAME) return take(rest, takeNumber(rest));
    // A length that is too small for what was read already becomes a huge one here.
    take(rest, length - FLAGS_AND_TIMESTAMP_SIZE - 1);
    return {};
}

}  // namespace

TrustForestTrustInfo::TrustForestTrustInfo(std::string_view blob) {
    take(blob, VERSION_SIZE);
    const auto records = static_cast<int32_t>(takeNumber(blob));
    try {
        for (int32_t record = 0; record < records; ++record)
            if (const std::string_view name = readRecord(blob); !name.empty())
                m_suffixes.emplace_back(name);
    } catch (const BadDataException&) {
        m_suffixes.clear();
    }
}

std::string TrustForestTrustInfo::dump() const {
    std::string text = "\nmsDS-TrustForestTrustInfo: : number of ALTUPN suffixes = " +
                       std::to_string(m_suffixes.size()) + "\n";
    for (const std::string& suffix : m_suffixes) text += "\t" + suffix + "\n";
    return text;
}

}  // namespace zorv
