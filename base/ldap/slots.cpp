#include "base/ldap/slots.h"

namespace zorv {

Slot<std::string(const std::string&)>& lastKnownAddressSlot() {
    static auto& slot = *new Slot<std::string(const std::string&)>(
        [](const std::string& server) { return server; });
    return slot;
}

}  // namespace zorv
