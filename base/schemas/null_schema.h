// The schema of a host that is in no zone. It finds nothing, and what only makes sense in a zone
// throws BaseException with NOT_IN_NULL_SCHEMA.
#pragma once

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/schemas/vxq_schema.h"
#include "base/zones/schema_registry.h"

namespace zorv {

class NullSchema final : public VXQSchema {
public:
    NullSchema() : VXQSchema(0, NULL_SCHEMA, {}, 0) { m_zoneMarkers.push_back(NULL_SCHEMA); }

    bool usesExtensionObjects() const override { return false; }
    bool supportsUnixObjects() const override { return false; }
    bool supportsLocalAccounts() const override { return false; }

    ADBindPtr getExtensionBinding(const ADBindPtr&) override { return nullptr; }
    ADObject getZoneObject(const ADBindPtr&, CacheOps) override { return nullptr; }
    ADObject fetchOwnZoneObject() override { return nullptr; }
    ADObjectList getZoneList(const ADBindPtr&, std::string_view) override { return {}; }

    ADObject fetchExtension(const ADObject&, const ADBindPtr&, CacheOps) override {
        return nullptr;
    }
    ADObjectList getExtensionObjects(const std::vector<std::string>&, const ADBindPtr&, CacheOps,
                                     ExtType) override {
        return {};
    }
    ADObject makeExtendedObject(const ADObject&, const ADBindPtr&) override { return nullptr; }
    void getDomainsOfForeignUsers(std::set<std::string>&) override {}

    // All look-ups by id, name and user principal name end here.
    ADObject findExtByFilter(const std::string&, std::string_view, CacheOps,
                             const GuidList&) override {
        return nullptr;
    }
    ADObject findByNssValueWithFilter(std::string_view, std::string_view, const std::string&,
                                      std::string_view, CacheOps, Case) override {
        return nullptr;
    }
    ADObjectList findByNssKeyValue(std::string_view, const NssAttributes&, std::string_view,
                                   CacheOps, Case) override {
        return {};
    }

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
