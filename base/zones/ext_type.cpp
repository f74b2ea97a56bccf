#include "base/zones/ext_type.h"

#include "base/foundation/config_keys.h"

namespace zorv {

std::string getZoneTypeName(ExtType type) {
    // Reports have always had these double blanks.
    static constexpr struct {
        ExtType type;
        const char* name;
    } NAMES[] = {
        {ExtType::classic2Zone, "Classic 2.x Standard Zone"},
        {ExtType::classicSfuZone, "Classic R2 SFU  zone"},
        {ExtType::classic3Rfc2307Zone, "Classic 3.x RFC2307 Standard zone"},
        {ExtType::classic4Zone, "Classic 4.x Standard zone"},
        {ExtType::classic4Rfc2307Zone, "Classic 4.x RFC2307 Standard zone"},
        {ExtType::hierarchicalZone, "Hierarchical Standard Zone"},
        {ExtType::hierarchicalRfc2307Zone, "Hierarchical  RFC2307 Standard Zone"},
        {ExtType::computerZone, "Hierarchical  Computer Zone"},
        {ExtType::hierarchicalSfuZone, "Hierarchical SFU Zone"},
    };
    for (const auto& known : NAMES)
        if (known.type == type) return known.name;
    return "Unknown Zone Type";
}

bool isHierarchicalType(ExtType type) {
    return type == ExtType::hierarchicalZone || type == ExtType::hierarchicalRfc2307Zone ||
           type == ExtType::hierarchicalSfuZone;
}

ExtType wantedExtType(const ADObject& object) {
    return static_cast<ExtType>(object.getInt(PN::ZORV_EXTENSIONSFILTER, 0));
}

ExtType appliedExtType(const ADObject& object) {
    return static_cast<ExtType>(object.getInt(PN::ZORV_EXTENSIONSAPPLIED, 0));
}

bool matchesExtType(ExtType mask, ExtType type) {
    // A computer that also serves as a user is the only object with data of two types.
    constexpr auto COMPUTER_AND_USER =
        static_cast<ExtType>(static_cast<int>(ExtType::computer) | static_cast<int>(ExtType::user));
    if (mask == COMPUTER_AND_USER) return type == ExtType::computer || type == ExtType::user;
    return type == mask && type != ExtType::none;
}

ScopedExtensionsFilter::ScopedExtensionsFilter(const ADObject& handle, ExtType type)
    : m_handle(handle) {
    handle[PN::ZORV_EXTENSIONSFILTER] = static_cast<int>(type);
}

ScopedExtensionsFilter::~ScopedExtensionsFilter() {
    if (!m_handle.isNull()) m_handle.erase(PN::ZORV_EXTENSIONSFILTER);
}

}  // namespace zorv
