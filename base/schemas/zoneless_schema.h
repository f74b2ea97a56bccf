// The base of the two schemas of hosts that are in no zone: NullSchema and AutoSchema. Such a host
// has no zone object, no extension objects, no local-account profiles and no NIS maps, so all
// look-ups of these find nothing.
#pragma once

#include "base/schemas/vxq_schema.h"

namespace zorv {

class ZonelessSchema : public VXQSchema {
public:
    bool usesExtensionObjects() const override { return false; }
    bool supportsLocalAccounts() const override { return false; }

    ADBindPtr getExtensionBinding(const ADBindPtr& = {}) override { return nullptr; }
    ADObject getZoneObject(const ADBindPtr&, CacheOps) override { return nullptr; }
    ADObject fetchOwnZoneObject() override { return nullptr; }
    void getDomainsOfForeignUsers(std::set<std::string>&) override {}

    ADObjectList findExtensions(const std::string&, std::string_view, CacheOps) override {
        return {};
    }
    ADObject findByNssValueWithFilter(std::string_view, std::string_view, const std::string&,
                                      std::string_view, CacheOps, Case) override {
        return nullptr;
    }
    ADObjectList findByNssKeyValue(std::string_view, const NssAttributes&, std::string_view,
                                   CacheOps, Case) override {
        return {};
    }

protected:
    explicit ZonelessSchema(const char* name) : VXQSchema(0, name, {}, 0) {}
};

}  // namespace zorv
