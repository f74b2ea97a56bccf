/*
 * Keeps both slots in function-local statics that are created at the first call and never
 * destroyed.
 */
#include "base/rights/slots.h"

#include "base/foundation/exception.h"

namespace zorv::sam {

Slot<std::set<std::string>(std::string_view, std::string_view)>& localGroupsOfSlot() {
    static auto& slot = *new Slot<std::set<std::string>(std::string_view, std::string_view)>(
        [](std::string_view, std::string_view) -> std::set<std::string> {
            // Throwing keeps an early query from taking "not started" for "no groups".
            throw TryAgainException("The local accounts have not been started");
        });
    return slot;
}

Slot<void(LoadCause)>& rightsLoadedSlot() {
    static auto& slot = *new Slot<void(LoadCause)>([](LoadCause) {});
    return slot;
}

}  // namespace zorv::sam
