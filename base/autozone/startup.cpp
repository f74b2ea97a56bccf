#include "base/autozone/startup.h"

#include "base/autozone/auto_schema.h"
#include "base/zones/schema_registry.h"

namespace zorv {

void startAutoZone() {
    registerSchema(AUTO_SCHEMA, [](auto&&...) { return std::make_shared<AutoSchema>(); });
}

}  // namespace zorv
