// A lock that keeps logons (shared) and changes of the PAM files (exclusive) apart. Its file
// belongs to root and lies in root's folder, so a user can't plant or open it. The kernel releases
// the lock when its holder dies; a logon that its user has stopped keeps holding it.
#pragma once

#include <chrono>

#include "safe/descriptor.h"

namespace smartcard {

class RunLock final {
public:
    enum class Kind { shared, exclusive };
    static constexpr std::chrono::seconds TIMEOUT{30};

    // Opens the lock's file, which only root can do.
    RunLock();
    bool isOpen() const { return m_file >= 0; }
    // Takes the lock and holds it until this object is destroyed. Returns false when the lock did
    // not become free within TIMEOUT.
    bool take(Kind kind);

private:
    Descriptor m_file;
};

}  // namespace smartcard
