/*
 * Holds the slots through which this folder calls higher layers, each created on first use with a
 * default that applies until the slot is filled.
 */
#include "base/directory/slots.h"

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"

namespace zorv {

Slot<void(const ADObject&, CacheOps)>& setShellSlot() {
    // The slot is never destroyed, so threads still running at exit can use it.
    static auto& slot = *new Slot<void(const ADObject&, CacheOps)>([](const ADObject&, CacheOps) {
        throw BaseException("This program cannot decide a user's shell", result::UNKNOWN_ERROR);
    });
    return slot;
}

Slot<void()>& postStartSlot() {
    static auto& slot = *new Slot<void()>([] {});
    return slot;
}

Slot<bool(const std::string&)>& isZoneDomainSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

Slot<bool()>& changeMachinePasswordSlot() {
    static auto& slot = *new Slot<bool()>([] { return false; });
    return slot;
}

}  // namespace zorv
