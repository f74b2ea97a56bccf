// The SFU zone format, in which users and groups carry their Unix data in their own attributes. An
// account belongs to the zone when it names the zone's NIS domain and lies in one of the zone's
// domains, below the zone's search base for that domain. Computers and NIS maps are stored as in
// the product's format.
//
// ExtSchema documents the overridden operations. An operation that needs the zone's settings throws
// the exceptions of `SfuSettings::of`.
#pragma once

#include "base/foundation/snapshot.h"
#include "base/schemas/sfu_mapping.h"
#include "base/schemas/vxq_schema.h"

namespace zorv {

class SFUSchema final : public VXQSchema {
public:
    // `schemaName` selects the family of attributes for accounts that have neither family yet.
    SFUSchema(int version, std::string_view schemaName, std::string zoneDN, int zoneLevel);

    // sfu_schema.cpp: the zone, and reading and writing its accounts.

    // Reads the zone's settings. When the zone object cannot be fetched, the previous settings stay
    // in force; if there are none, a connection failure is thrown.
    void loadSchemaMappings(const ADBindPtr& binding = {}) override;
    // Returns the zone's settings, and loads them through `binding` if necessary. When they are not
    // loaded and `binding` is null, the result has the default mapping and the NIS domain from the
    // setting "sfudomain".
    std::shared_ptr<const SfuSettings> ensureMappedAttributes(const ADBindPtr& binding = {});

    bool usesExtensionObjects() const override { return false; }
    bool supportsLocalAccounts() const override { return false; }
    ExtType getExtType(const ADObject& object) const override;
    // Lists only the zones that have a NIS domain.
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
    // When the directory's schema lacks the account's family of attributes, this writes the other
    // family.
    ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                  Modification modification) override;
    // Removes the account's NIS domain, and leaves its Unix data.
    void removeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    void updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                 const ADObject& extension) override;

    // sfu_lookup.cpp: finding accounts. Search 0 covers the joined domain, and the following
    // searches cover the zone's alternate domains.

    using ExtSchema::getEnumerationBind;
    BindingPtr getEnumerationBind(int index) override;
    // Returns the zone's search base in the binding's domain, or an empty string when it has none.
    std::string getSearchBase(const ADBindPtr& binding = {}) override;
    std::string getEnumerationBase(DSObjectType type, int index) override;
    std::string getEnumerationFilter(DSObjectType type) override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;

    // Returns a null object when several accounts of one domain match.
    ADObject findByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                          const TargetTest& isSought) override;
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
    // Returns the current values of a multi-valued setting of the zone object.
    std::vector<std::string> zoneValues(const char* attribute);
    bool isInZoneDomains(const ADObject& account);
    std::string searchBaseIn(const std::string& domain);
    // Searches the zone's domains in order, and returns the matches of the first domain that has
    // any. Accounts in `except` do not count.
    ADObjectList searchDomains(const std::string& filter, std::string_view category, CacheOps ops,
                               const GuidList& except);
    ADObject withUnixData(const ADObject& account, const ADBindPtr& binding, SfuFamily family);
    ADObject write(const ADObject& account, const ADBindPtr& binding, Modification modification,
                   SfuFamily family);

    // The family for accounts that have neither: the family of the last successful write.
    std::atomic<SfuFamily> m_family;
    Snapshot<SfuSettings> m_settings;
};

}  // namespace zorv
