// A zone schema knows where and how one zone keeps the Unix data of users, groups, computers and
// NIS maps. Each level of the zone hierarchy has one, and all threads share it.
//
// Most formats keep an object's Unix data in a separate "extension object" in the zone, which
// points to the object that it extends, its "target". In the other formats an object is its own
// extension object.
//
// Look-ups return no object when the zone has none, and throw when the directory could not be
// asked. A `binding` may be null where the process has an agent; the agent's is then used.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/binding/ad_binding.h"
#include "base/cache/cache_ops.h"
#include "base/cache/categories.h"
#include "base/directory/caching_binding.h"
#include "base/zones/ext_type.h"
#include "base/zones/schema_search.h"
#include "base/zones/session_level.h"

namespace zorv {

using ADBindPtr = std::shared_ptr<ADBind>;

// The levels of the zone hierarchy. Parent zones follow the joined zone, the nearest first.
inline constexpr int COMPUTER_ZONE_LEVEL = 0;
inline constexpr int JOINED_ZONE_LEVEL = 1;

// A schema flag: a zone further down has blocked the inheritance of groups.
inline constexpr unsigned SKIP_GROUPS_FLAG = 1;

// What becomes of an object that stands where a new one is to be added.
enum class IfExists { fail, replace };

// The values that the entries of a NIS map must have, by zone attribute.
using NssAttributes = std::map<std::string, std::string>;

class ExtSchema {
public:
    // Gets each object that `populateCache` is about to store.
    using PopulateObserver = std::function<void(const ADObject&)>;

    virtual ~ExtSchema() = default;
    ExtSchema(const ExtSchema&) = delete;
    ExtSchema& operator=(const ExtSchema&) = delete;

    // The schema and its zone.

    const std::string& getSchemaName() const { return m_schemaName; }
    int getZoneLevel() const { return m_zoneLevel; }
    // Not the zone's name but its GUID, with or without hyphens.
    std::string getZoneName() const;
    // `clearContainer` forgets the zone's DN, so that it is looked up again.
    void setZoneName(std::string_view zoneGuid, bool clearContainer);
    // The zone's DN. With `verify`, what a global catalog says is confirmed through `binding`.
    // Throws NotFoundException when there is no such zone.
    virtual std::string getZoneContainer(const ADBindPtr& binding = {}, bool verify = false) = 0;
    // Reads the zone's DN anew through `binding`, which is bound to the zone's domain. Callers do
    // this when a container is missing, since the zone may have been moved or renamed.
    void refreshZoneDN(const ADBindPtr& binding);
    // The DN of the container that holds the zone's objects of a category. A NIS map is taken from
    // the nearest zone of the hierarchy that has it. Throws BadDataException for other categories.
    virtual std::string containerName(std::string_view category, const ADBindPtr& binding = {},
                                      std::string_view mapName = {}) = 0;
    // A binding to the domain that the zone is in: `binding` itself when it is one.
    virtual ADBindPtr getExtensionBinding(const ADBindPtr& binding = {}) { return binding; }
    // For formats whose attribute names are a setting of the zone: reads that setting.
    virtual void loadSchemaMappings(const ADBindPtr& /*binding*/ = {}) {}

    virtual bool usesExtensionObjects() const = 0;
    virtual bool supportsUnixObjects() const { return true; }
    virtual bool supportsLocalAccounts() const { return false; }
    virtual std::string getGroupMemberAttr() const { return "member"; }
    // Adds to the flags; none is ever cleared.
    virtual void setSchemaFlags(unsigned flags) { m_schemaFlags |= flags; }
    // Whether this level is passed over for objects of the type.
    virtual bool hasSchemaFlag(DSObjectType type) const;

    // Zone objects. Their settings are loaded into zone attributes such as "_Schema".

    // Loads the settings of a zone that was read in another way.
    void loadZoneSettings(const ADObject& zone);
    // Throws NotFoundException when the zone is gone. Formats without a zone return no object.
    virtual ADObject getZoneObject(const ADBindPtr& binding, CacheOps ops);
    // The same through the agent's binding; no object when there is no agent.
    virtual ADObject fetchOwnZoneObject();
    // No object when `zone` names no parent, or when the directory does not give it as a zone.
    // Throws when no controller could be reached.
    ADObject getParentZoneObject(const ADBindPtr& binding, const ADObject& zone, CacheOps ops);
    // The zones of this format that `binding` can see, or those of them with this name.
    virtual ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {});
    // The valid entries of the zone's table of domain prefixes: "corp.example.com=1,other=2".
    virtual std::string getZoneDomainIdMap(const ADObject& zone) const = 0;
    // Makes the zone of one computer, with the settings of `prototype`. Throws AlreadyException
    // when it has one that is not to be replaced. When that fails, the old one is left as it was.
    virtual ADObject makeComputerZone(const ADObject& computer, const ADObject& prototype,
                                      const ADBindPtr& binding, IfExists ifExists) = 0;

    // From an object to its zone data.

    // Whether the object can have data in this zone at all.
    virtual bool preExtendObject(const ADObject& /*object*/, const ADBindPtr& /*binding*/) {
        return true;
    }
    // The extension object of the type that the "_ExtensionsFilter" of `target` asks for.
    virtual ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                                    CacheOps ops) = 0;
    // The extension objects of many users or many groups, named by SID or extended DN.
    virtual ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                             const ADBindPtr& binding, CacheOps ops,
                                             ExtType kind) = 0;
    // Reads the data of `extension` into the zone attributes of `target`.
    virtual void loadAttributes(const ADObject& extension, const ADObject& target) = 0;
    // The same, and records in `target` which state of the extension object that was.
    void applyExtension(const ADObject& extension, const ADObject& target);
    // Reads the status that a computer keeps on its own account into its zone attributes.
    virtual void loadTargetAttributes(const ADObject& target) const = 0;
    // Appends the attributes that objects of the category must be fetched with for this format.
    virtual void addMapAttributes(std::string_view /*category*/, AttributeList& /*names*/) const {}

    virtual ExtType getExtType(const ADObject& object) const = 0;
    // Sets "_ExtensionsApplied" of an extension object to its type, unless it has one.
    void markExtensionsApplied(const ADObject& extension) const;
    // For the extension object of a user or group: whether "_ObjectExtendedLast" of `object` names
    // it. True for all other types.
    bool wasLastExtendedBy(const ADObject& object, const ADObject& extension) const;
    // The value of the first item of this name; empty when there is none.
    virtual std::string fetchCramValue(const ADObject& /*object*/,
                                       std::string_view /*item*/) const {
        return {};
    }

    // From zone data to the object.

    // A DN or "<SID=...>"; empty for an extension object that points nowhere.
    virtual std::string getTargetDN(const ADObject& extension) = 0;
    // The extended target. No object when it is gone or may not be a Unix object on this host.
    virtual ADObject fetchTarget(const ADObject& extension, std::string_view category,
                                 CacheOps ops);

    // These return the target.
    virtual ADObject findByUnixID(uint32_t id, std::string_view category, CacheOps ops);
    virtual ADObject findByUnixName(std::string_view name, std::string_view category, CacheOps ops);
    virtual ADObject findByUPN(std::string_view upn, std::string_view category, CacheOps ops);
    virtual ADObject findByFilter(const std::string& filter, std::string_view category,
                                  CacheOps ops) = 0;

    // These return the first extension object that matches and whose GUID is not in `except`.
    ADObject findExtById(uint32_t id, std::string_view category, CacheOps ops,
                         const GuidList& except = {});
    ADObject findExtByName(std::string_view name, std::string_view category, CacheOps ops,
                           const GuidList& except = {});
    ADObject findExtByIdOrName(uint32_t id, std::string_view name, std::string_view category,
                               CacheOps ops, const GuidList& except = {});
    virtual ADObject findExtByFilter(const std::string& filter, std::string_view category,
                                     CacheOps ops, const GuidList& except = {}) = 0;

    // The filters of these look-ups. They escape their arguments, and throw BadDataException for a
    // category whose objects have no such value.
    virtual std::string makeExtensionIdFilter(uint32_t id, std::string_view category,
                                              const ADBindPtr& binding = {}) = 0;
    virtual std::string makeExtensionNameFilter(std::string_view name, std::string_view category,
                                                const ADBindPtr& binding = {}) = 0;
    virtual std::string makeExtensionKeywordFilter(std::string_view upn,
                                                   std::string_view category) = 0;

    // Adds the domains of the zone's users that come from behind a one-way trust.
    virtual void getDomainsOfForeignUsers(std::set<std::string>& /*domains*/) {}

    // NIS maps. Keys and values are given without LDAP escapes.

    // The first entry whose text begins with `value` and whose zone attribute has that value.
    virtual ADObject findByNssKey(std::string_view attribute, std::string_view value,
                                  std::string_view category, CacheOps ops, Case match) = 0;
    // The first entry that `filter` finds and whose zone attribute has the value.
    virtual ADObject findByNssValueWithFilter(std::string_view attribute, std::string_view value,
                                              const std::string& filter, std::string_view category,
                                              CacheOps ops, Case match) = 0;
    // The entries with this key, unless it is empty, and these values. In the values of netgroups,
    // hosts and ethers "*" is a wildcard and "\*" an asterisk.
    virtual ADObjectList findByNssKeyValue(std::string_view key, const NssAttributes& attributes,
                                           std::string_view category, CacheOps ops, Case match) = 0;
    // The filters of these look-ups; empty for a category that is no NIS map.
    virtual std::string makeNisMapKeyFilter(std::string_view value,
                                            std::string_view category) const = 0;
    virtual std::string findByNssKeyValueFilter(std::string_view key,
                                                const NssAttributes& attributes,
                                                std::string_view category, Case match) const = 0;

    // Searches that the name service passes on. These throw LDAPException for a filter that cannot
    // be answered in a zone.

    // Rewrites a filter that tests the zone attribute `attribute` ("_Uid", "_UnixName" ...).
    virtual SchemaSearch transformSchemaSearchFilter(std::string_view attribute,
                                                     std::string_view filter,
                                                     const AttributeList& requested = {}) = 0;
    // Returns the type that the filter asks for, and rewrites its test of the category.
    virtual DSObjectType getSearchFilterCategory(std::string& filter) = 0;
    // Whether the filter is one test of a known object class or category and nothing else.
    static bool isSimpleCategoryFilter(std::string_view filter);
    virtual std::string getSearchBase(const ADBindPtr& /*binding*/ = {}) { return {}; }
    // How many objects a search may return when the caller asks for `requested`; 0 is no limit.
    virtual int getSearchReturnMax(int requested) const { return requested; }

    // Writing zone data. The object's zone attributes hold the data, and its "_ExtensionsFilter"
    // says of which type it is.

    virtual ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) = 0;
    // Returns the extension object. When replacing fails, the old one is left as it was.
    virtual ADObject addExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                       IfExists ifExists);
    // Writes what has changed, and renames the extension object after a new Unix name.
    virtual ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                          Modification modification);
    // Does nothing when the object has no extension object.
    virtual void removeExtendedObject(const ADObject& target, const ADBindPtr& binding);
    // The object to update a computer's own account with, so that it holds the computer's status.
    virtual ADObject packZORVData4Target(const ADObject& target) const = 0;
    // Lets the target of `extension` read and write its keywords and displayName. `binding` must be
    // an ADBinding. Throws ExtSchemaException.
    virtual void updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                         const ADObject& extension) = 0;

    // All objects of a type. A schema finds them in one or more searches, numbered from 0; the
    // functions that take such an `index` throw DomainNotFoundException beyond the last one.

    virtual BindingPtr getEnumerationBind(int index);
    // A NIS map may be in the domain of another zone.
    BindingPtr getEnumerationBind(int index, DSObjectType type);
    virtual std::string getEnumerationBase(DSObjectType type, int index) = 0;
    virtual std::string getEnumerationFilter(DSObjectType type) = 0;
    virtual AttributeList getTypeAttributes(DSObjectType type) = 0;
    ADObjectList getEnumerationSearch(DSObjectType type, int index);
    // `extraFilter` narrows the search unless it is empty.
    PagedObjectList getEnumerationPagedSearch(DSObjectType type, int index,
                                              std::string_view extraFilter, CacheOps ops,
                                              Background background);
    // The object that an entry of these searches stands for. Throws NotFoundException when there is
    // none.
    virtual ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                          CacheOps ops) = 0;

    // These two throw BaseException for a type that cannot be walked.
    void startList(SessionLevel& level, DSObjectType type) const;
    void doEndList(SessionLevel& level, DSObjectType type) const;
    bool isListStarted(const SessionLevel& level) const { return level.listStarted; }
    bool isListEnded(const SessionLevel& level) const { return level.listEnded; }
    // The next object of a level that its session has started; no object at the end. Throws when no
    // controller could be reached, so that a walk that is cut short never looks complete.
    virtual ADObject nextItem(SessionLevel& level, DSObjectType type);
    virtual ADObject currentItem(SessionLevel& level, DSObjectType type);
    // Stores all objects of the type in the cache. Throws like `nextItem`, and SystemException when
    // the agent shuts down.
    virtual void populateCache(DSObjectType type, std::string_view extraFilter,
                               const PopulateObserver& observer = {});

    // For the format that derives Unix data from the objects themselves.

    // Whether the group is one of those whose members are let in.
    virtual bool isInSearchScope(const ADObject& /*group*/) { return false; }
    // Whether the object of this type is among those that are let in.
    virtual bool allowsAllObjects(const ADObject& /*object*/, DSObjectType /*type*/) {
        return true;
    }
    virtual void flushScopeMarkers() {}
    // The upper bits of the ids of a domain's objects; -1 when the format has none.
    virtual int getDomainPrefixId(const SID& /*sid*/, std::string_view /*domain*/) { return -1; }

protected:
    // `zoneDN` may be empty; it is then looked up when it is needed.
    ExtSchema(std::string schemaName, std::string zoneDN, int zoneLevel);

    // Empty when it is not known yet.
    std::string knownZoneDN() const;
    void rememberZoneDN(std::string dn);
    unsigned pageSize() const { return m_pagedSearchMax; }

    // The displayName values of the zones that `getZoneList` lists. Only constructors change them.
    std::vector<std::string> m_zoneMarkers;

private:
    const std::string m_schemaName;
    const int m_zoneLevel;
    const unsigned m_pagedSearchMax;
    std::atomic<unsigned> m_schemaFlags{0};

    mutable std::mutex m_zoneMutex;
    std::string m_zoneName;
    std::string m_zoneDN;
};

using ExtSchemaPtr = std::shared_ptr<ExtSchema>;

// Whether the object's name begins with the byte 1, by which zones mark a replication conflict.
bool isConflictEntry(const ADObject& entry);
// Whether an entry of a NIS map is missing, malformed or such a conflict.
bool isSkippedEntry(const ADObject& entry);

}  // namespace zorv
