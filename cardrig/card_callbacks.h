// Lends a card identity to the Kerberos library, through the bridge.
#pragma once

#include "cardrig/bridge/bridge.h"
#include "cardrig/identity.h"

namespace smartcard {

// As long as this object lives, the module at BRIDGE_PATH shows the identity's certificate and key.
class BridgedIdentity final {
public:
    // Throws smartcard::Exception when the bridge can't be loaded.
    explicit BridgedIdentity(const Identity& identity);
    BridgedIdentity(const BridgedIdentity&) = delete;
    BridgedIdentity& operator=(const BridgedIdentity&) = delete;
    ~BridgedIdentity();

private:
    const CardCallbacks m_callbacks;
    void* m_bridge;
    decltype(&cardrigSetCallbacks) m_setCallbacks = nullptr;
};

}  // namespace smartcard
