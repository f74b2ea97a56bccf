#include "base/schemas/startup.h"

#include "base/schemas/null_schema.h"
#include "base/schemas/rfc2307_schema.h"
#include "base/schemas/sfu_schema.h"

namespace zorv {

void startSchemas() {
    registerSchema(STANDARD_SCHEMA, [](int version, const std::string& zoneDN, int level) {
        return std::make_shared<VXQSchema>(version, STANDARD_SCHEMA, zoneDN, level);
    });
    registerSchema(RFC_2307_SCHEMA, [](int version, const std::string& zoneDN, int level) {
        return std::make_shared<VXQSchemaR2>(version, zoneDN, level);
    });
    for (const char* name : {SFU_SCHEMA, SFU_V1_SCHEMA})
        registerSchema(name, [name](int version, const std::string& zoneDN, int level) {
            return std::make_shared<SFUSchema>(version, name, zoneDN, level);
        });
    registerSchema(NULL_SCHEMA, [](auto&&...) { return std::make_shared<NullSchema>(); });
    registerSchema(GENERIC_SCHEMA, [](auto&&...) { return std::make_shared<VXQSchemaGeneric>(); });

    registerAttributeList(AttrListId::extension, VXQSchema::getExtensionAttributes);
    registerAttributeList(AttrListId::extensionV2, VXQSchemaR2::getExtensionAttributes);
}

}  // namespace zorv
