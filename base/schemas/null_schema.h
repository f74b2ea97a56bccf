// The schema of a host that is in no zone and has no Unix accounts in the directory. Its look-ups
// find nothing, and operations that need a zone throw BaseException with NOT_IN_NULL_SCHEMA.
#pragma once

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/schemas/zoneless_schema.h"
#include "base/zones/schema_registry.h"

namespace zorv {

class NullSchema final : public ZonelessSchema {
public:
    NullSchema() : ZonelessSchema(NULL_SCHEMA) { m_zoneMarkers.push_back(NULL_SCHEMA); }

    bool supportsUnixObjects() const override { return false; }

    ADObjectList getZoneList(const ADBindPtr&, std::string_view) override { return {}; }

    ADObject fetchExtension(const ADObject&, const ADBindPtr&, CacheOps) override {
        return nullptr;
    }
    ADObjectList getExtensionObjects(const std::vector<std::string>&, const ADBindPtr&, CacheOps,
                                     ExtType) override {
        return {};
    }
    ADObject makeExtendedObject(const ADObject&, const ADBindPtr&) override { return nullptr; }

    ADObject nextItem(SessionLevel&, DSObjectType) override { return nullptr; }
    ADObject currentItem(SessionLevel&, DSObjectType) override { return nullptr; }
    AttributeList getTypeAttributes(DSObjectType) override { refuse("getEnumerationAttrs"); }
    std::string getEnumerationBase(DSObjectType, int) override { refuse("getEnumerationBase"); }
    std::string getEnumerationFilter(DSObjectType) override { refuse("getEnumerationFilter"); }
    ADObject getEnumerationObject(const ADObject&, std::string_view, CacheOps) override {
        refuse("getEnumerationObject");
    }
    void updateSecDesc4Extension(const ADBindPtr&, const ADObject&, const ADObject&) override {
        refuse("updateSecDesc4Extension");
    }

private:
    [[noreturn]] static void refuse(const std::string& operation) {
        throw BaseException("Null Schema " + operation + ": not implemented",
                            result::NOT_IN_NULL_SCHEMA);
    }
};

}  // namespace zorv
