// The product's own zone format; docs/zones.md describes what it stores. An extension object is a
// serviceConnectionPoint in one of the zone's containers. Its displayName says of which kind it is,
// its "parentLink" item holds the SID of its target, and its other items are the Unix data.
//
// All other schemas derive from this one. What each operation promises is in ExtSchema.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/schemas/attribute_maps.h"
#include "base/zones/ext_schema.h"

namespace zorv {

class VXQSchema : public ExtSchema {
public:
    VXQSchema(int version, std::string schemaName, std::string zoneDN, int zoneLevel);

    // What extension objects are fetched with.
    static const AttributeList& getExtensionAttributes();

    // vxq_schema.cpp: the kinds of objects.

    bool usesExtensionObjects() const override { return true; }
    bool supportsLocalAccounts() const override { return true; }
    ExtType getExtType(const ADObject& object) const override;
    void addMapAttributes(std::string_view category, AttributeList& names) const override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    AttributeList getCategoryAttributes(std::string_view category) const;
    // The map for the object's "_ExtensionsFilter", else for `type`, else for its own type. Throws
    // BadDataException when that type has none.
    virtual const SchemaAttrMap& getExtensionAttrMap(const ADObject& object, ExtType type) const;
    // Whether the item or directory attribute of this name gives several values.
    bool isMultiValuedAttr(std::string_view name, ExtType type) const;
    // The displayName of a new extension object for a user, group or computer; `version` 0 is that
    // of this zone. Throws BadDataException for other objects.
    std::string checkExtensionFilter(const ADObject& object, int version = 0) const;

    // vxq_zone.cpp: the zone and its containers.

    std::string getZoneContainer(const ADBindPtr& binding = {}, bool verify = false) override;
    std::string containerName(std::string_view category, const ADBindPtr& binding = {},
                              std::string_view mapName = {}) override;
    ADBindPtr getExtensionBinding(const ADBindPtr& binding = {}) override;
    // Leaves out the zones that have a NIS domain, which are SFU zones.
    ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {}) override;
    std::string getZoneDomainIdMap(const ADObject& zone) const override;
    // The zone's DN, from `catalog` or, when that fails, from `controller`. One of them may be
    // null. Throws ZoneNotFoundException when the answer is that there is no such zone.
    std::string searchZoneContainerInGCorDC(const ADBindPtr& catalog, const ADBindPtr& controller,
                                            CacheOps ops) const;

    // vxq_conversion.cpp: between extension objects and zone attributes.

    std::string fetchCramValue(const ADObject& object, std::string_view item) const override;
    void loadAttributes(const ADObject& extension, const ADObject& target) override;
    void loadTargetAttributes(const ADObject& target) const override;
    ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    ADObject packZORVData4Target(const ADObject& target) const override;

    // vxq_lookup.cpp: finding extension objects.

    ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                            CacheOps ops) override;
    ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                     const ADBindPtr& binding, CacheOps ops, ExtType kind) override;
    std::string getTargetDN(const ADObject& extension) override;
    ADObject findExtByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                             const GuidList& except = {}) override;
    ADObject findByFilter(const std::string& filter, std::string_view category,
                          CacheOps ops) override;
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;
    std::string getEnumerationBase(DSObjectType type, int index) override;
    void getDomainsOfForeignUsers(std::set<std::string>& domains) override;
    // The objects right below `base`, through the agent's binding to the domain of `base`.
    ADObjectList findListByFilter(const std::string& filter, const std::string& base,
                                  const AttributeList& attributes, CacheOps ops);
    // The first candidate of the wanted type, or of any type for ExtType::none; the further
    // identities of a user count only then. A netgroup must be named in `searchText`.
    ADObject matchExtension(std::string_view searchText, ExtType wanted, std::string_view category,
                            const ADObjectList& candidates) const;

    // vxq_filters.cpp and vxq_search_filter.cpp.

    std::string makeExtensionIdFilter(uint32_t id, std::string_view category,
                                      const ADBindPtr& binding = {}) override;
    std::string makeExtensionNameFilter(std::string_view name, std::string_view category,
                                        const ADBindPtr& binding = {}) override;
    std::string makeExtensionKeywordFilter(std::string_view upn,
                                           std::string_view category) override;
    std::string getEnumerationFilter(DSObjectType type) override;
    // Finds the extension objects that point to `target`.
    std::string makeExtensionSearchFilter(const ADObject& target) const;
    SchemaSearch transformSchemaSearchFilter(std::string_view attribute, std::string_view filter,
                                             const AttributeList& requested = {}) override;
    DSObjectType getSearchFilterCategory(std::string& filter) override;

    // vxq_nis_lookup.cpp.

    ADObject findByNssKey(std::string_view attribute, std::string_view value,
                          std::string_view category, CacheOps ops, Case match) override;
    ADObject findByNssValueWithFilter(std::string_view attribute, std::string_view value,
                                      const std::string& filter, std::string_view category,
                                      CacheOps ops, Case match) override;
    ADObjectList findByNssKeyValue(std::string_view key, const NssAttributes& attributes,
                                   std::string_view category, CacheOps ops, Case match) override;
    std::string makeNisMapKeyFilter(std::string_view value,
                                    std::string_view category) const override;
    std::string findByNssKeyValueFilter(std::string_view key, const NssAttributes& attributes,
                                        std::string_view category, Case match) const override;

    // vxq_computers.cpp: what only computers have.

    ADObject makeComputerZone(const ADObject& computer, const ADObject& prototype,
                              const ADBindPtr& binding, IfExists ifExists) override;
    void updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                 const ADObject& extension) override;
    // The GUID of the zone that holds a computer's extension object. When that cannot be learned,
    // this schema's own zone.
    std::string getZoneGuid(const ADObject& extension);

protected:
    // The object's "_ExtensionsFilter", or its own type when it has none.
    ExtType typeToExtend(const ADObject& object) const;
    // Whether this level is passed over for the category. Logs when it is.
    bool skipsCategory(std::string_view category) const;
    // `transformSchemaSearchFilter` with the attribute names that `rowsOf` gives for a type.
    SchemaSearch transformFilter(std::string_view attribute, std::string_view filter,
                                 const AttributeList& requested,
                                 const std::function<const SchemaAttrMap&(ExtType)>& rowsOf);
    // Whether the filter tests that "_UnixName" is present. Logs when it does.
    static bool asksForAnyUnixName(std::string_view attribute, std::string_view filter);
    // For formats whose extension objects are the accounts: the type of a filter that tests for
    // the category or class of users or groups.
    static std::optional<DSObjectType> accountTypeIn(std::string_view filter);

    // Only constructors change these.
    std::string m_computerMarker;
    std::string m_userMarker;
    std::string m_groupMarker;
    SchemaAttrMap m_userAttributes;
    SchemaAttrMap m_groupAttributes;
    SchemaAttrMap m_computerAttributes = computerAttributeMap();
    SchemaAttrMap m_zoneAttributes = zoneAttributeMap();
    SchemaAttrMap m_localUserAttributes = localUserAttributeMap();
    SchemaAttrMap m_localGroupAttributes = localGroupAttributeMap();
    AttributeList m_extensionAttributes = getExtensionAttributes();

private:
    // Whether extension objects may point to their targets with managedBy alone, as in version 2.
    bool isVersion2Compatible() const;
    std::string lookUpZoneDN(const ADBindPtr& binding, bool verify);
    // Searches a container right below the zone, also when the zone has been moved or renamed.
    ADObjectList searchContainer(const ADBindPtr& binding, SearchRequest request, CacheOps ops);
    std::string extensionTypeToCN(const ADObject& target, const ADObject& extension) const;
    ADObject newExtensionObject(const ADObject& target, const ADBindPtr& binding);
    ADObject fetchIndexedExtension(const ADObject& target, const std::string& container,
                                   VEDezurBinding& binding, CacheOps ops);
    ADObject findComputerExtensionInForest(const ADObject& computer, const ADBindPtr& binding,
                                           const ADBindPtr& searched);

    std::atomic<bool> m_version2Zone;
    // The zone object has been read, and `m_version2Zone` is what it says.
    std::atomic<bool> m_zoneVersionKnown{false};

    std::mutex m_zoneGuidMutex;
    // By the DN of a computer's extension object.
    std::map<std::string, std::string> m_zoneGuids;
};

// For a host that has not joined: lists the zones of all formats.
class VXQSchemaGeneric final : public VXQSchema {
public:
    VXQSchemaGeneric();

    ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {}) override {
        return ExtSchema::getZoneList(binding, name);
    }
};

}  // namespace zorv
