#include "base/membership/slots.h"

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"

namespace zorv {

Slot<bool(const ADObject&, CacheOps)>& isUserVisibleSlot() {
    static auto& slot =
        *new Slot<bool(const ADObject&, CacheOps)>([](const ADObject&, CacheOps) -> bool {
            throw BaseException("Nobody can tell whether a user is visible in the zone",
                                result::VALUE_NOT_SET);
        });
    return slot;
}

}  // namespace zorv
