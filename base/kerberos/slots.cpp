#include "base/kerberos/slots.h"

#include "base/foundation/text.h"

namespace zorv {

namespace {

SplitName splitAtLastAt(const std::string& name) {
    const size_t at = name.rfind('@');
    if (at == std::string::npos) return {name, ""};
    return {name.substr(0, at), name.substr(at + 1)};
}

}  // namespace

Slot<std::optional<std::vector<KdcServer>>(const std::string&, KdcService)>& locateKdcSlot() {
    static auto& slot =
        *new Slot<std::optional<std::vector<KdcServer>>(const std::string&, KdcService)>(
            [](const std::string&, KdcService) { return std::nullopt; });
    return slot;
}

Slot<std::vector<KdcServer>(const std::string&, const std::vector<std::string>&)>&
locateOtherKdcSlot() {
    static auto& slot =
        *new Slot<std::vector<KdcServer>(const std::string&, const std::vector<std::string>&)>(
            [](const std::string&, const std::vector<std::string>&) {
                return std::vector<KdcServer>();
            });
    return slot;
}

Slot<std::vector<std::string>(const std::string&, bool)>& controllersOfSlot() {
    static auto& slot = *new Slot<std::vector<std::string>(const std::string&, bool)>(
        [](const std::string&, bool) { return std::vector<std::string>(); });
    return slot;
}

Slot<bool(const std::string&)>& domainLevelIsPreW2K8Slot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<bool(const std::string&)>& domainLevelIsW2KSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<SplitName(const std::string&)>& splitUpnSlot() {
    static auto& slot = *new Slot<SplitName(const std::string&)>(splitAtLastAt);
    return slot;
}

Slot<SplitName(const std::string&)>& parseNameSlot() {
    static auto& slot = *new Slot<SplitName(const std::string&)>(splitAtLastAt);
    return slot;
}

Slot<std::optional<ADObject>(const std::string&)>& findUserSlot() {
    static auto& slot = *new Slot<std::optional<ADObject>(const std::string&)>(
        [](const std::string&) { return std::nullopt; });
    return slot;
}

Slot<std::optional<ADObject>(uid_t)>& findUserByUidSlot() {
    static auto& slot =
        *new Slot<std::optional<ADObject>(uid_t)>([](uid_t) { return std::nullopt; });
    return slot;
}

Slot<std::optional<bool>(const std::string&, const std::string&)>& isUserInGroupSlot() {
    static auto& slot = *new Slot<std::optional<bool>(const std::string&, const std::string&)>(
        [](const std::string&, const std::string&) { return std::nullopt; });
    return slot;
}

Slot<void(const std::string&, int)>& clearUserAuthInfoSlot() {
    static auto& slot = *new Slot<void(const std::string&, int)>([](const std::string&, int) {});
    return slot;
}

Slot<void(const std::string&)>& kdcUnreachableSlot() {
    static auto& slot = *new Slot<void(const std::string&)>([](const std::string&) {});
    return slot;
}

}  // namespace zorv
