#include "base/zones/slots.h"

#include "base/foundation/exception.h"

namespace zorv {

Slot<void(ADObject&, CacheOps)>& postExtendObjectSlot() {
    static auto& slot = *new Slot<void(ADObject&, CacheOps)>([](ADObject& object, CacheOps) {
        throw SystemException("This program cannot check the Unix identity of " + object.dn());
    });
    return slot;
}

}  // namespace zorv
