// A variant of the product's zone format that stores names and ids in the RFC 2307 attributes (uid,
// uidNumber ...), where other LDAP clients can read them. These are attributes of the extension
// object, not of its target.
#pragma once

#include "base/schemas/vxq_schema.h"

namespace zorv {

class VXQSchemaR2 final : public VXQSchema {
public:
    VXQSchemaR2(int version, std::string zoneDN, int zoneLevel);

    static const AttributeList& getExtensionAttributes();

    ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    std::string makeExtensionIdFilter(uint32_t id, std::string_view category,
                                      const ADBindPtr& binding = {}) override;
    std::string makeExtensionNameFilter(std::string_view name, std::string_view category,
                                        const ADBindPtr& binding = {}) override;
};

// Rewrites the Unix id in `attribute` as a signed number, since the directory's integers are signed
// 32-bit values. The attribute keeps its dirty flag.
void storeSigned(const ADObject& extension, const char* attribute);

}  // namespace zorv
