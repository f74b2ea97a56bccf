// The audit product's library, as far as this host has one that speaks our version.
#pragma once

#include <mutex>
#include <string>

#include "base/audit/audit_trail.h"

namespace zorv {

class ATSxLibDynamicLoader final {
public:
    static ATSxLibDynamicLoader& getInstance();

    // Loads the library when that hasn't been done. One that isn't installed or doesn't fit is not
    // looked for again; one that can't be loaded is tried at each call.
    bool isAvailable();

    // These are for a library that is available.

    // Empty when the library doesn't tell.
    std::string getInstallationName() const;
    // Connects again when the library has lost its daemon. Returns 0 or the library's code.
    int send(AtapiSendArgs& event);

private:
    enum class State { untried, unusable, usable };

    State loadLibrary();
    void disconnect();

    std::mutex m_loading;
    State m_state = State::untried;
    // Set once, before the library is available.
    decltype(&AtapiCommand) m_command = nullptr;
    decltype(&AtapiGetInstallationName) m_installationName = nullptr;

    // One command at a time, and no other between a failure and the next attempt.
    std::mutex m_connection;
};

// Hands an event to the library.
int SetAuditTrailEvent_SX(const AuditTrailEvent& event);

}  // namespace zorv
