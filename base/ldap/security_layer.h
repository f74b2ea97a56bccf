// How the LDAP traffic with a controller is protected after the bind.
#pragma once

namespace zorv {

enum class SecurityLayer : int {
    disabled = 1,
    // Signed and sealed when the controller offers that, else with the best that it offers.
    allowed = 2,
    required = 3,
    signOnly = 4,
};

// The value of `quorad.ldap.packet.encrypt`; `allowed`, with a warning, when it is invalid.
SecurityLayer configuredSecurityLayer();

}  // namespace zorv
