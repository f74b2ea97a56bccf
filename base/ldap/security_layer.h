// How much of the traffic with a controller is protected after a logon.
#pragma once

namespace zorv {

enum class SecurityLayer : int {
    disabled = 1,
    // Signed and sealed when the controller can.
    allowed = 2,
    required = 3,
    signOnly = 4,
};

// What the configuration says; `allowed` when that is nothing that it can be.
SecurityLayer configuredSecurityLayer();

}  // namespace zorv
