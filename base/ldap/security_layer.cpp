#include "base/ldap/security_layer.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("base.bind.ldap");

SecurityLayer configuredSecurityLayer() {
    constexpr struct {
        const char* name;
        SecurityLayer layer;
    } LAYERS[] = {
        {"ALLOWED", SecurityLayer::allowed},
        {"REQUIRED", SecurityLayer::required},
        {"DISABLED", SecurityLayer::disabled},
        {"SIGNONLY", SecurityLayer::signOnly},
    };
    const std::string value = Props().getProperty(PN::QUORAD_LDAP_PACKET_ENCRYPT, "ALLOWED");
    for (const auto& [name, layer] : LAYERS)
        if (equalNoCase(value, name)) return layer;
    LOG(logger, WARN, "Invalid encryption option, value allowed is used.\n");
    return SecurityLayer::allowed;
}

}  // namespace zorv
