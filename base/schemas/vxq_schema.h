// The product's own zone format; docs/zones.md describes what it stores. An extension object is a
// serviceConnectionPoint in one of the zone's containers. Its displayName gives its type, its
// "parentLink" item holds the SID of its target, and its other items hold the Unix data.
//
// All other schemas derive from this class. ExtSchema documents the overridden operations.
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

    // Returns the attributes to fetch for an extension object.
    static const AttributeList& getExtensionAttributes();

    // vxq_schema.cpp: the kinds of objects.

    bool usesExtensionObjects() const override { return true; }
    bool supportsLocalAccounts() const override { return true; }
    ExtType getExtType(const ADObject& object) const override;
    void addMapAttributes(std::string_view category, AttributeList& names) const override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    AttributeList getCategoryAttributes(std::string_view category) const;
    // Returns the attribute map for the object's "_ExtensionsFilter" if that is set, else for
    // `type`, else for the object's own type. Throws BadDataException when that type has no map.
    virtual const SchemaAttrMap& getExtensionAttrMap(const ADObject& object, ExtType type) const;
    // Returns whether the item or directory attribute `name` is mapped as multi-valued.
    bool isMultiValuedAttr(std::string_view name, ExtType type) const;
    // Despite its name, this returns the displayName for a new extension object of a user, group or
    // computer. A `version` of 0 selects this zone's version. Throws BadDataException for other
    // objects.
    std::string checkExtensionFilter(const ADObject& object, int version = 0) const;

    // vxq_zone.cpp: the zone and its containers.

    std::string getZoneContainer(const ADBindPtr& binding = {}, bool verify = false) override;
    std::string containerName(std::string_view category, const ADBindPtr& binding = {},
                              std::string_view mapName = {}) override;
    ADBindPtr getExtensionBinding(const ADBindPtr& binding = {}) override;
    // Leaves out the zones that have a NIS domain, which are SFU zones.
    ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {}) override;
    std::string getZoneDomainIdMap(const ADObject& zone) const override;
    // Looks up the zone's DN through `catalog`, or through `controller` when that fails. One of the
    // two may be null. Throws ZoneNotFoundException when the directory has no such zone.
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
    ADObject fetchTarget(const ADObject& extension, std::string_view category,
                         CacheOps ops) override;
    ADObject findExtByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                             const GuidList& except = {}) override;
    ADObjectList findExtensions(const std::string& filter, std::string_view category,
                                CacheOps ops) override;
    ADObject findByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                          const TargetTest& isSought) override;
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;
    std::string getEnumerationBase(DSObjectType type, int index) override;
    void getDomainsOfForeignUsers(std::set<std::string>& domains) override;
    // Searches the direct children of `base`, through the agent's binding to the domain of `base`.
    ADObjectList findListByFilter(const std::string& filter, const std::string& base,
                                  const AttributeList& attributes, CacheOps ops);
    // Returns the first candidate of the type `wanted`, or of any type for ExtType::none. A user's
    // secondary extension objects ("altGuid") are accepted only for ExtType::none. A netgroup is
    // accepted only when `searchText` has its name in the exact case.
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
    // Returns the filter for the extension objects that point to `target`.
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
    // Returns the GUID of the zone that holds a computer's extension object. When that zone cannot
    // be found, it returns the GUID of this schema's zone.
    std::string getZoneGuid(const ADObject& extension);

protected:
    void keepUnknownItems(const ADObject& stored, const ADObject& update) const override;
    // Returns the object's "_ExtensionsFilter", or the object's own type when that is not set.
    ExtType typeToExtend(const ADObject& object) const;
    // Returns whether this zone is skipped for `category`, and logs it if so.
    bool skipsCategory(std::string_view category) const;
    // Implements `transformSchemaSearchFilter` with the attribute maps that `rowsOf` returns.
    SchemaSearch transformFilter(std::string_view attribute, std::string_view filter,
                                 const AttributeList& requested,
                                 const std::function<const SchemaAttrMap&(ExtType)>& rowsOf);
    // Returns whether `filter` contains "(_UnixName=*)", and logs it if so.
    static bool asksForAnyUnixName(std::string_view attribute, std::string_view filter);
    // Returns the user or group type when `filter` tests for that category or class, else nothing.
    // It serves the formats in which an account is its own extension object.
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
    // Returns whether extension objects may name their targets by managedBy alone, as they do in
    // zones of version 2.
    bool isVersion2Compatible() const;
    std::string lookUpZoneDN(const ADBindPtr& binding, bool verify);
    // Searches a container right below the zone, also when the zone has been moved or renamed.
    ADObjectList searchContainer(const ADBindPtr& binding, SearchRequest request, CacheOps ops);
    std::string extensionTypeToCN(const ADObject& target, const ADObject& extension) const;
    ADObject newExtensionObject(const ADObject& target, const ADBindPtr& binding);
    ADObject fetchIndexedExtension(const ADObject& target, const std::string& container,
                                   VEDezurBinding& binding, CacheOps ops);
    // Returns the binding through which a computer's extension object is sought in all zones.
    ADBindPtr bindingForAnyZone(const ADBindPtr& given);
    // Returns whether a computer's extension object is known to be in no zone.
    static bool isOutsideOfZones(const ADObject& extension);
    // Removes the objects that are in no zone from a computer's extension objects, and puts those
    // in this schema's zone first.
    void keepThoseInZones(ADObjectList& extensions, const ADBindPtr& binding) const;
    ADObject findComputerExtensionInForest(const ADObject& computer, const ADBindPtr& binding,
                                           const ADBindPtr& searched);

    std::atomic<bool> m_version2Zone;
    // True once `m_version2Zone` has been set from the zone object.
    std::atomic<bool> m_zoneVersionKnown{false};

    std::mutex m_zoneGuidMutex;
    // The results of `getZoneGuid`, keyed by the DN of the computer's extension object.
    std::map<std::string, std::string> m_zoneGuids;
};

// The schema of a host that has not joined a zone. It lists the zones of all formats.
class VXQSchemaGeneric final : public VXQSchema {
public:
    VXQSchemaGeneric();

    ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {}) override {
        return ExtSchema::getZoneList(binding, name);
    }
};

}  // namespace zorv
