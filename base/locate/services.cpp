#include "base/locate/services.h"

#include "base/foundation/text.h"

namespace zorv {

std::optional<ServiceType> findService(std::string_view name) {
    for (const Service& service : SERVICES)
        if (equalNoCase(service.name, name)) return service.type;
    return std::nullopt;
}

}  // namespace zorv
