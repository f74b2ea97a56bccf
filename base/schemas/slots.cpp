#include "base/schemas/slots.h"

#include "base/foundation/exception.h"

namespace zorv {

Slot<void(const ADObject&, CacheOps)>& createADNetgroupsSlot() {
    static auto& slot = *new Slot<void(const ADObject&, CacheOps)>([](const ADObject&, CacheOps) {
        throw TryAgainException("The name service has not been started");
    });
    return slot;
}

}  // namespace zorv
