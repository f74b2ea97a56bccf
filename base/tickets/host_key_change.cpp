/*
 * Holds the process's one gate for host key changes and turns a failed wait for it into false.
 */
#include "base/tickets/host_key_change.h"

#include <chrono>

namespace zorv {

Gate& hostKeyChangeGate() {
    // Never destroyed, so it outlasts threads that still run at exit.
    static Gate& gate = *new Gate("changing the host's keys");
    return gate;
}

bool awaitHostKeyChange() {
    constexpr std::chrono::seconds LONGEST_WAIT{5};
    try {
        hostKeyChangeGate().waitUntilFree(Deadline::after(LONGEST_WAIT));
        return true;
    } catch (const ZORVException&) {
        return false;
    }
}

}  // namespace zorv
