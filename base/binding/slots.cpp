#include "base/binding/slots.h"

namespace zorv {

Slot<bool()>& agentExistsSlot() {
    static auto& slot = *new Slot<bool()>([] { return false; });
    return slot;
}

}  // namespace zorv
