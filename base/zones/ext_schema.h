// A zone schema knows where and how one zone keeps the Unix data of users, groups, computers and
// NIS maps. Each level of the zone hierarchy has one, and all threads share it.
//
// Most formats keep an object's Unix data in a separate "extension object" in the zone, which
// points to the object that it extends, its "target". In the other formats an object is its own
// extension object.
//
// Look-ups return a null object when the zone has no match, and throw when the directory could not
// be asked. In a process with an agent, a `binding` argument may be null; the agent's binding is
// then used.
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

// The schema flag for a zone whose groups are not inherited, because a nearer zone blocks them.
inline constexpr unsigned SKIP_GROUPS_FLAG = 1;

// Says what to do when an object already exists at the DN of a new one.
enum class IfExists { fail, replace };

// Maps zone attributes to the values that the wanted entries of a NIS map must have.
using NssAttributes = std::map<std::string, std::string>;

class ExtSchema {
public:
    // A callback that `populateCache` calls with each object before it stores the object.
    using PopulateObserver = std::function<void(const ADObject&)>;
    using TargetTest = std::function<bool(const ADObject&)>;

    virtual ~ExtSchema() = default;
    ExtSchema(const ExtSchema&) = delete;
    ExtSchema& operator=(const ExtSchema&) = delete;

    // The schema and its zone.

    const std::string& getSchemaName() const { return m_schemaName; }
    int getZoneLevel() const { return m_zoneLevel; }
    // Despite its name, this returns the zone's GUID, with or without hyphens.
    std::string getZoneName() const;
    // Sets the zone's GUID. With `clearContainer`, the zone's DN is forgotten and looked up again
    // when it is next needed.
    void setZoneName(std::string_view zoneGuid, bool clearContainer);
    // Returns the zone's DN. With `verify`, a DN that came from a global catalog is confirmed
    // through `binding`. Throws NotFoundException when the zone does not exist.
    virtual std::string getZoneContainer(const ADBindPtr& binding = {}, bool verify = false) = 0;
    // Returns the domain of the zone in upper case, without asking the directory; empty while the
    // zone's DN is not known.
    std::string knownZoneDomain() const;
    // Reads the zone's DN anew through `binding`, which is bound to the zone's domain. Callers do
    // this when a container is missing, since the zone may have been moved or renamed. Returns
    // the zone with its minimal attributes, or a null object when there is none.
    ADObject refreshZoneDN(const ADBindPtr& binding);
    // Returns the DN of the container that holds the zone's objects of `category`. For a NIS map it
    // is the container in the nearest zone that has the map; `mapName` names an automount map.
    // Throws BadDataException for a category that zones do not hold.
    virtual std::string containerName(std::string_view category, const ADBindPtr& binding = {},
                                      std::string_view mapName = {}) = 0;
    // Returns a binding to the zone's domain. That is `binding` itself if it is bound to that
    // domain.
    virtual ADBindPtr getExtensionBinding(const ADBindPtr& binding = {}) { return binding; }
    // Loads the attribute mapping from the zone object, for formats whose attribute names are
    // configurable (SFU).
    virtual void loadSchemaMappings(const ADBindPtr& /*binding*/ = {}) {}

    virtual bool usesExtensionObjects() const = 0;
    virtual bool supportsUnixObjects() const { return true; }
    virtual bool supportsLocalAccounts() const { return false; }
    virtual std::string getGroupMemberAttr() const { return "member"; }
    // Sets the given schema flags. A flag is never cleared.
    virtual void setSchemaFlags(unsigned flags) { m_schemaFlags |= flags; }
    // Returns whether this zone is skipped for objects of `type`; see SKIP_GROUPS_FLAG.
    virtual bool hasSchemaFlag(DSObjectType type) const;

    // Zone objects. Their settings are loaded into zone attributes such as "_Schema".

    // Parses the settings of `zone` into its zone attributes. The functions below do this
    // themselves.
    void loadZoneSettings(const ADObject& zone);
    // Fetches this schema's zone object. Throws NotFoundException when the zone no longer exists.
    // Formats without a zone return a null object.
    virtual ADObject getZoneObject(const ADBindPtr& binding, CacheOps ops);
    // Like `getZoneObject`, through the agent's binding. Returns a null object when there is no
    // agent.
    virtual ADObject fetchOwnZoneObject();
    // Fetches the parent of `zone`. Returns a null object when `zone` names no parent, or when the
    // parent cannot be read or is not a zone. Throws when no controller could be reached.
    ADObject getParentZoneObject(const ADBindPtr& binding, const ADObject& zone, CacheOps ops);
    // Lists the zones of this format that `binding` can see. A `name` selects the zones of that
    // name.
    virtual ADObjectList getZoneList(const ADBindPtr& binding, std::string_view name = {});
    // Returns the valid entries of the zone's table of domain prefixes, as in
    // "corp.example.com=1,other=2".
    virtual std::string getZoneDomainIdMap(const ADObject& zone) const = 0;
    // Creates the computer zone of `computer` with the settings of `prototype`. Throws
    // AlreadyException when the computer has a zone and `ifExists` is `fail`. When a replacement
    // fails, the old zone is left as it was.
    virtual ADObject makeComputerZone(const ADObject& computer, const ADObject& prototype,
                                      const ADBindPtr& binding, IfExists ifExists) = 0;

    // From an object to its zone data.

    // Returns whether `object` can have data in this zone at all. If not, the zone is skipped.
    virtual bool preExtendObject(const ADObject& /*object*/, const ADBindPtr& /*binding*/) {
        return true;
    }
    // Fetches the extension object of `target`, of the type that its "_ExtensionsFilter" asks for.
    virtual ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                                    CacheOps ops) = 0;
    // Fetches the extension objects of many users or many groups at once. `names` are SIDs or
    // extended DNs.
    virtual ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                             const ADBindPtr& binding, CacheOps ops,
                                             ExtType kind) = 0;
    // Reads the data of `extension` into the zone attributes of `target`.
    virtual void loadAttributes(const ADObject& extension, const ADObject& target) = 0;
    // Like `loadAttributes`, and also records the GUID and USN of `extension` in `target`.
    void applyExtension(const ADObject& extension, const ADObject& target);
    // Copies the status items that a computer keeps on its own account into its zone attributes.
    virtual void loadTargetAttributes(const ADObject& target) const = 0;
    // Appends to `names` the directory attributes that this format needs of objects of `category`.
    virtual void addMapAttributes(std::string_view /*category*/, AttributeList& /*names*/) const {}

    virtual ExtType getExtType(const ADObject& object) const = 0;
    // Sets "_ExtensionsApplied" of `extension` to its type, unless the attribute is set already.
    void markExtensionsApplied(const ADObject& extension) const;
    // Returns whether "_ObjectExtendedLast" of `object` names `extension`. Always true when
    // `extension` is not the extension object of a user or group.
    bool wasLastExtendedBy(const ADObject& object, const ADObject& extension) const;
    // Returns the value of the object's first "name:value" item with the name `item`, or an empty
    // string when there is no such item.
    virtual std::string fetchCramValue(const ADObject& /*object*/,
                                       std::string_view /*item*/) const {
        return {};
    }

    // From zone data to the object.

    // Returns the target of `extension` as a DN or as "<SID=...>". Returns an empty string for an
    // orphan.
    virtual std::string getTargetDN(const ADObject& extension) = 0;
    // Fetches the target of `extension` with its Unix data. Returns a null object when the target
    // no longer exists or has no Unix identity on this host.
    virtual ADObject fetchTarget(const ADObject& extension, std::string_view category,
                                 CacheOps ops);

    // These look-ups find an extension object and return its target.
    virtual ADObject findByUnixID(uint32_t id, std::string_view category, CacheOps ops);
    virtual ADObject findByUnixName(std::string_view name, std::string_view category, CacheOps ops);
    virtual ADObject findByUPN(std::string_view upn, std::string_view category, CacheOps ops);
    // When several extension objects match, this prefers a target that passes `isSought`.
    virtual ADObject findByFilter(const std::string& filter, std::string_view category,
                                  CacheOps ops, const TargetTest& isSought) = 0;

    // These look-ups return the first matching extension object whose GUID is not in `except`.
    ADObject findExtById(uint32_t id, std::string_view category, CacheOps ops,
                         const GuidList& except = {});
    ADObject findExtByName(std::string_view name, std::string_view category, CacheOps ops,
                           const GuidList& except = {});
    ADObject findExtByIdOrName(uint32_t id, std::string_view name, std::string_view category,
                               CacheOps ops, const GuidList& except = {});
    virtual ADObject findExtByFilter(const std::string& filter, std::string_view category,
                                     CacheOps ops, const GuidList& except = {}) = 0;
    // Returns all extension objects that match. Only for formats with extension objects.
    virtual ADObjectList findExtensions(const std::string& filter, std::string_view category,
                                        CacheOps ops) = 0;

    // These build the LDAP filters for the look-ups above. They escape their arguments, and throw
    // BadDataException for a category whose objects have no such value.
    virtual std::string makeExtensionIdFilter(uint32_t id, std::string_view category,
                                              const ADBindPtr& binding = {}) = 0;
    virtual std::string makeExtensionNameFilter(std::string_view name, std::string_view category,
                                                const ADBindPtr& binding = {}) = 0;
    virtual std::string makeExtensionKeywordFilter(std::string_view upn,
                                                   std::string_view category) = 0;

    // Adds to `domains` the domains of the zone's users that are behind a one-way trust.
    virtual void getDomainsOfForeignUsers(std::set<std::string>& /*domains*/) {}

    // NIS maps. Keys and values are given without LDAP escapes.

    // Returns the first entry whose text begins with `value` (for netgroups: contains it) and whose
    // zone attribute `attribute` has that value.
    virtual ADObject findByNssKey(std::string_view attribute, std::string_view value,
                                  std::string_view category, CacheOps ops, Case match) = 0;
    // Returns the first entry that matches `filter` and whose zone attribute `attribute` has
    // `value`.
    virtual ADObject findByNssValueWithFilter(std::string_view attribute, std::string_view value,
                                              const std::string& filter, std::string_view category,
                                              CacheOps ops, Case match) = 0;
    // Returns the entries that have `key` and all values in `attributes`. An empty key matches
    // every entry. In the values of netgroups, hosts and ethers "*" is a wildcard and "\*" an
    // asterisk.
    virtual ADObjectList findByNssKeyValue(std::string_view key, const NssAttributes& attributes,
                                           std::string_view category, CacheOps ops, Case match) = 0;
    // These build the LDAP filters for the NIS look-ups. They return an empty string for a category
    // that is not a NIS map.
    virtual std::string makeNisMapKeyFilter(std::string_view value,
                                            std::string_view category) const = 0;
    virtual std::string findByNssKeyValueFilter(std::string_view key,
                                                const NssAttributes& attributes,
                                                std::string_view category, Case match) const = 0;

    // LDAP searches that clients of the name service send. These functions throw LDAPException for
    // a filter that cannot be answered in a zone.

    // Translates a filter that tests the zone attribute `attribute` ("_Uid", "_UnixName" ...) into
    // a search of this zone. `requested` lists the attributes that the client wants returned.
    virtual SchemaSearch transformSchemaSearchFilter(std::string_view attribute,
                                                     std::string_view filter,
                                                     const AttributeList& requested = {}) = 0;
    // Returns the object type that `filter` asks for, and rewrites the filter's category test so
    // that it matches this format's objects.
    virtual DSObjectType getSearchFilterCategory(std::string& filter) = 0;
    // Returns whether `filter` consists of a single test of a known object class or category.
    static bool isSimpleCategoryFilter(std::string_view filter);
    virtual std::string getSearchBase(const ADBindPtr& /*binding*/ = {}) { return {}; }
    // Returns the most objects that a search may give when the caller asks for `requested`. 0 means
    // no limit.
    virtual int getSearchReturnMax(int requested) const { return requested; }

    // Writing zone data. The zone attributes of `target` hold the data, and its "_ExtensionsFilter"
    // says which type of extension object is written.

    // Builds the extension object of `target` in memory. Nothing is written to the directory.
    virtual ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) = 0;
    // Adds the extension object of `target` to the directory and returns it. When replacing an
    // existing one fails, the old object is left as it was.
    virtual ADObject addExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                       IfExists ifExists);
    // Writes the changed attributes to the extension object, and renames the object when the Unix
    // name has changed. Throws NotFoundException when `target` has no extension object in this
    // zone.
    virtual ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                          Modification modification);
    // Deletes the extension object of `target`, if it has one.
    virtual void removeExtendedObject(const ADObject& target, const ADBindPtr& binding);
    // Builds the update that writes a computer's status items to its own account.
    virtual ADObject packZORVData4Target(const ADObject& target) const = 0;
    // Grants the target of `extension` the right to read and write the keywords and displayName of
    // `extension`. `binding` must be an ADBinding. Throws ExtSchemaException on any failure.
    virtual void updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                         const ADObject& extension) = 0;

    // Enumeration. A schema finds all objects of a type in one or more searches, which are numbered
    // from 0. The functions that take such an `index` throw DomainNotFoundException when it is
    // beyond the last search.

    virtual BindingPtr getEnumerationBind(int index);
    // Returns the binding for enumerating `type`. A NIS map that is inherited from another zone may
    // be in another domain.
    BindingPtr getEnumerationBind(int index, DSObjectType type);
    virtual std::string getEnumerationBase(DSObjectType type, int index) = 0;
    virtual std::string getEnumerationFilter(DSObjectType type) = 0;
    virtual AttributeList getTypeAttributes(DSObjectType type) = 0;
    ADObjectList getEnumerationSearch(DSObjectType type, int index);
    // Starts the paged search number `index`. A non-empty `extraFilter` narrows the search.
    PagedObjectList getEnumerationPagedSearch(DSObjectType type, int index,
                                              std::string_view extraFilter, CacheOps ops,
                                              Background background);
    // Returns the user, group or NIS entry that a search result stands for. Throws
    // NotFoundException when that object does not exist.
    virtual ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                          CacheOps ops) = 0;

    // These two reset and end the walk of `level`. They throw BaseException for a type that cannot
    // be enumerated.
    void startList(SessionLevel& level, DSObjectType type) const;
    void doEndList(SessionLevel& level, DSObjectType type) const;
    bool isListStarted(const SessionLevel& level) const { return level.listStarted; }
    bool isListEnded(const SessionLevel& level) const { return level.listEnded; }
    // Returns the next object of a started `level`, or a null object at the end. Throws when no
    // controller could be reached, so that an interrupted walk never looks complete.
    virtual ADObject nextItem(SessionLevel& level, DSObjectType type);
    virtual ADObject currentItem(SessionLevel& level, DSObjectType type);
    // Stores all objects of the type in the cache. Throws like `nextItem`, and SystemException when
    // the agent shuts down.
    virtual void populateCache(DSObjectType type, std::string_view extraFilter,
                               const PopulateObserver& observer = {});

    // Operations that only the automatic zone implements.

    // Returns whether `auto.schema.allow.groups` names `group`.
    virtual bool isInSearchScope(const ADObject& /*group*/) { return false; }
    // For a group, returns whether its members are admitted without a further check: either no
    // allow list is configured, or `auto.schema.allow.groups` names the group. True for other
    // types.
    virtual bool allowsAllObjects(const ADObject& /*object*/, DSObjectType /*type*/) {
        return true;
    }
    virtual void flushScopeMarkers() {}
    // Returns the prefix that forms the upper bits of the Unix ids of a domain's accounts, or -1
    // when the format has no prefixes.
    virtual int getDomainPrefixId(const SID& /*sid*/, std::string_view /*domain*/) { return -1; }

protected:
    // `zoneDN` may be empty; it is then looked up when it is needed.
    ExtSchema(std::string schemaName, std::string zoneDN, int zoneLevel);

    // Returns the zone's DN without asking the directory, or an empty string when it is not known
    // yet.
    std::string knownZoneDN() const;
    void rememberZoneDN(std::string dn);
    // Copies the items of `stored` that this agent does not know to `update`, which replaces the
    // items of that extension object.
    virtual void keepUnknownItems(const ADObject& /*stored*/, const ADObject& /*update*/) const {}
    unsigned pageSize() const { return m_pagedSearchMax; }

    // The displayName values of the zones that `getZoneList` lists. Only constructors change them.
    std::vector<std::string> m_zoneMarkers;

private:
    // Reads the extension object of `target` from the directory. Of a user's several identities it
    // is the one with the key of `target`. Returns a null object when there is none.
    ADObject fetchStoredExtension(const ADObject& target, const ADBindPtr& binding);

    const std::string m_schemaName;
    const int m_zoneLevel;
    const unsigned m_pagedSearchMax;
    std::atomic<unsigned> m_schemaFlags{0};

    mutable std::mutex m_zoneMutex;
    std::string m_zoneName;
    std::string m_zoneDN;
};

using ExtSchemaPtr = std::shared_ptr<ExtSchema>;

// Returns whether the entry's cn begins with the byte 1, which marks a replication conflict.
bool isConflictEntry(const ADObject& entry);
// Returns whether an entry of a NIS map is null, negative, malformed or a replication conflict.
bool isSkippedEntry(const ADObject& entry);

}  // namespace zorv
