// The format in which users and groups carry their Unix data in attributes of their own. An account
// belongs to the zone when it names the zone's NIS domain and lies in one of the zone's domains,
// below the zone's search base there. Computers and NIS maps are kept as in the product's format.
//
// What each operation promises is in ExtSchema. Those that need the zone's settings throw what
// `SfuSettings::of` does.
#pragma once

#include "base/foundation/snapshot.h"
#include "base/schemas/sfu_mapping.h"
#include "base/schemas/vxq_schema.h"

namespace zorv {

class SFUSchema final : public VXQSchema {
public:
    // `schemaName` says which family of attributes an account gets that has neither yet.
    SFUSchema(int version, std::string_view schemaName, std::string zoneDN, int zoneLevel);

    // sfu_schema.cpp: the zone, and reading and writing its accounts.

    // When the zone cannot be fetched, the last settings stay. Without any, a connection failure
    // is thrown.
    void loadSchemaMappings(const ADBindPtr& binding = {}) override;
    // The zone's settings, loaded through `binding` if that has not happened yet. Without a binding
    // they then have only the NIS domain, from the setting "sfudomain".
    std::shared_ptr<const SfuSettings> ensureMappedAttributes(const ADBindPtr& binding = {});

    bool usesExtensionObjects() const override { return false; }
    bool supportsLocalAccounts() const override { return false; }
    ExtType getExtType(const ADObject& object) const override;
    // Only the zones that have a NIS domain.
    ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {}) override;
    void addMapAttributes(std::string_view category, AttributeList& names) const override;

    bool preExtendObject(const ADObject& object, const ADBindPtr& binding) override;
    ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                            CacheOps ops) override;
    void loadAttributes(const ADObject& extension, const ADObject& target) override;
    std::string getTargetDN(const ADObject& extension) override;
    ADObject fetchTarget(const ADObject& extension, std::string_view category,
                         CacheOps ops) override;

    ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    ADObject addExtendedObject(const ADObject& target, const ADBindPtr& binding,
                               IfExists ifExists) override;
    // When the directory lacks one family of attributes, the other is written.
    ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                  Modification modification) override;
    // Removes the account's NIS domain, and leaves its Unix data.
    void removeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    void updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                 const ADObject& extension) override;

    // sfu_lookup.cpp: finding accounts. The index 0 is the joined domain, and the zone's alternate
    // domains follow.

    using ExtSchema::getEnumerationBind;
    BindingPtr getEnumerationBind(int index) override;
    // Empty when the zone has no search base in the binding's domain.
    std::string getSearchBase(const ADBindPtr& binding = {}) override;
    std::string getEnumerationBase(DSObjectType type, int index) override;
    std::string getEnumerationFilter(DSObjectType type) override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;

    // No object when several accounts of one domain match.
    ADObject findByFilter(const std::string& filter, std::string_view category,
                          CacheOps ops) override;
    ADObject findExtByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                             const GuidList& except = {}) override;
    ADObject findByUPN(std::string_view, std::string_view, CacheOps) override { return nullptr; }
    ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                     const ADBindPtr& binding, CacheOps ops, ExtType kind) override;

    std::string makeExtensionIdFilter(uint32_t id, std::string_view category,
                                      const ADBindPtr& binding = {}) override;
    std::string makeExtensionNameFilter(std::string_view name, std::string_view category,
                                        const ADBindPtr& binding = {}) override;
    std::string makeExtensionKeywordFilter(std::string_view, std::string_view) override {
        return {};
    }
    DSObjectType getSearchFilterCategory(std::string& filter) override;
    SchemaSearch transformSchemaSearchFilter(std::string_view attribute, std::string_view filter,
                                             const AttributeList& requested = {}) override;

private:
    static bool isAccount(std::string_view category) {
        return category == AD_USER_CATEGORY || category == AD_GROUP_CATEGORY;
    }
    // The values of one of the zone's lists, as the zone object has them now.
    std::vector<std::string> zoneValues(const char* attribute);
    bool isInZoneDomains(const ADObject& account);
    std::string searchBaseIn(const std::string& domain);
    // The accounts that match, from the first of the zone's domains that has any not in `except`.
    ADObjectList searchDomains(const std::string& filter, std::string_view category, CacheOps ops,
                               const GuidList& except);
    ADObject withUnixData(const ADObject& account, const ADBindPtr& binding, SfuFamily family);
    ADObject write(const ADObject& account, const ADBindPtr& binding, Modification modification,
                   SfuFamily family);

    // The family of an account that has neither: the one that was last written.
    std::atomic<SfuFamily> m_family;
    Snapshot<SfuSettings> m_settings;
};

}  // namespace zorv
