#include "base/locate/slots.h"

namespace zorv {

Slot<bool()>& isShuttingDownSlot() {
    static auto& slot = *new Slot<bool()>([] { return false; });
    return slot;
}

Slot<bool(const std::string&)>& isMitRealmSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<bool(const std::string&)>& isUnknownDomainSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<bool(const std::string&)>& isOutBoundTrustSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<std::optional<ADObjectList>(const std::string&, const std::vector<std::string>&)>&
domainTrustsSlot() {
    static auto& slot =
        *new Slot<std::optional<ADObjectList>(const std::string&, const std::vector<std::string>&)>(
            [](const std::string&, const std::vector<std::string>&) { return std::nullopt; });
    return slot;
}

Slot<std::vector<std::string>(const std::string&, const std::string&)>&
catalogsFromConfigurationSlot() {
    static auto& slot = *new Slot<std::vector<std::string>(const std::string&, const std::string&)>(
        [](const std::string&, const std::string&) { return std::vector<std::string>(); });
    return slot;
}

}  // namespace zorv
