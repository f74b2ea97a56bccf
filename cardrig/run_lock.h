// Keeps logons and changes of the PAM files apart. The lock is root's file in root's folder, so no
// user can plant or hold it, and the kernel releases it when its holder dies.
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
    // Holds the lock from now until the object goes. False when it wasn't free within TIMEOUT.
    bool take(Kind kind);

private:
    Descriptor m_file;
};

}  // namespace smartcard
