// Loads the audit product's client library (libatsx) at run time and sends events through it.
#pragma once

#include <mutex>
#include <string>

#include "base/audit/audit_trail.h"

namespace zorv {

class ATSxLibDynamicLoader final {
public:
    static ATSxLibDynamicLoader& getInstance();

    // Whether the library can be used; the first call loads it. A library that is missing or has an
    // incompatible version is not looked for again. A library that fails to load is tried again at
    // each call.
    bool isAvailable();

    // The next two functions may be called only after `isAvailable` has returned true.

    // Returns the name of the audit installation, or an empty string when the library has none.
    std::string getInstallationName() const;
    // Sends an event to the audit daemon. After a failure it reconnects and sends the event once
    // more. Returns 0 or the library's error code.
    int send(AtapiSendArgs& event);

private:
    enum class State { untried, unusable, usable };

    State loadLibrary();
    void disconnect();

    std::mutex m_loading;
    State m_state = State::untried;
    // These two are set once, before the state becomes `usable`.
    decltype(&AtapiCommand) m_command = nullptr;
    decltype(&AtapiGetInstallationName) m_installationName = nullptr;

    // Serialises the library's commands, and is held from a failed send to the end of the retry.
    std::mutex m_connection;
};

// Sends an event to the audit product. Returns 0, AUDIT_TRAIL_NO_LIBRARY or the library's error
// code.
int SetAuditTrailEvent_SX(const AuditTrailEvent& event);

}  // namespace zorv
