// The zones that this host takes its Unix data from: its own computer zone, if it has one, the zone
// that it joined, and the parents of that zone. Data of a nearer zone wins.
//
//   const auto zones = loadedZoneHierarchy();
//   for (const ExtSchemaPtr& schema : zones->schemas()) ...
//
// A ZoneHierarchy is an immutable snapshot; each load publishes a new one. Take it once per
// operation.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/zones/ext_schema.h"

namespace zorv {

// After the load, a host without a zone counts as `classic`. `notLoaded` must never be treated as
// `classic`, because classic zones admit users that a hierarchical zone keeps out.
enum class ZoneKind { notLoaded, classic, hierarchical };

class ZoneHierarchy final {
public:
    struct Contents {
        // The schema of each level. Level 0 is null without a computer zone; level 1 is never null.
        std::vector<ExtSchemaPtr> levels;
        ZoneKind kind = ZoneKind::notLoaded;
        bool complete = false;
        // The level of the nearest zone that could not be read or has an unknown schema. More
        // distant zones that could be read are still in `levels`.
        std::optional<int> missingLevel{};
        ADObject zone{nullptr};
        ADObject computerZone{nullptr};
        ADObject computer{nullptr};
    };

    explicit ZoneHierarchy(Contents contents);

    ZoneKind kind() const { return m_contents.kind; }
    bool isLoaded() const { return kind() != ZoneKind::notLoaded; }
    // Returns false as long as the hierarchy is not loaded.
    bool isHierarchical() const { return kind() == ZoneKind::hierarchical; }
    // Returns whether all zones and the computer object could be read. Callers must not delete
    // anything because it is absent from an incomplete hierarchy.
    bool isComplete() const { return m_contents.complete; }
    // Returns whether a zone of the hierarchy is missing: it could not be read, or has an unknown
    // schema.
    bool lacksZone() const { return m_contents.missingLevel.has_value(); }
    // Returns whether a missing zone is at `level` or nearer, and so might override the data of
    // `level`.
    bool lacksZoneUpTo(int level) const { return lacksZone() && *m_contents.missingLevel <= level; }
    // Throws an exception that `isConnectionFailure` accepts when a zone is missing. Call it before
    // answering that no zone has `sought`, which names the object in the message.
    void requireAllZones(std::string_view sought) const;

    // Returns the schema of `level`, which is null for level 0 of a host without a computer zone.
    // Throws SystemException for a level beyond the deepest.
    const ExtSchemaPtr& getSchema(int level) const;
    // Returns all non-null schemas, the nearest zone first.
    const std::vector<ExtSchemaPtr>& schemas() const { return m_schemas; }
    // Returns the deepest level. It is 1 until the hierarchy is loaded.
    int getSchemaDepth() const { return static_cast<int>(m_contents.levels.size()) - 1; }
    // Returns the level of `schema`, or -1 when it does not belong to this hierarchy.
    int getSchemaDepth(const ExtSchema& schema) const;

    // These return copies of the objects as they were at the load, or a null object when the host
    // has no such object.
    ADObject zone() const;
    ADObject computerZone() const;
    ADObject computer() const;

    // Returns the level of the zone that holds the extension object of a user or group, or -1 when
    // no zone of the hierarchy holds it. Returns 1 for other extension objects. Always returns -1
    // on a host without a zone and before the load.
    int getZoneDepth(const ADObject& extension) const;
    // Appends to `names` the directory attributes that any zone needs of objects of `category`,
    // without duplicates.
    void addZoneAttributes(std::string_view category, AttributeList& names) const;
    // Returns the prefix ids that the zones assign to `domain`, separated by commas.
    std::string getDomainIdFromMap(std::string_view domain) const;
    // Returns a report with one line for each zone, the most general zone first.
    std::string getZoneInformation(bool withType) const;

    bool isHierarchicalZone(const ADObject& zone) const;
    // Asks the directory whether the joined zone is hierarchical.
    bool isZoneHierarchical(const ADBindPtr& binding) const;
    // Returns the DN of the joined zone's parent, or an empty string when it has none.
    std::string getParentZoneDN() const;

    // The settings for multi-factor authentication. Before the load, the rules of hierarchical
    // zones apply unless the last load, perhaps in an earlier run, found a classic zone.
    bool isMfaEnabled() const;
    std::string getMfaCloudUrl() const;
    std::string getMfaTenantId() const;

private:
    bool followsClassicRules() const;

    Contents m_contents;
    std::vector<ExtSchemaPtr> m_schemas;
};

using ZoneHierarchyPtr = std::shared_ptr<const ZoneHierarchy>;

// Returns the current hierarchy, never null. Before the load it has only the joined zone, whose
// schema is made from the settings "schema" and "zone", or else from "quorad.default.schema".
// `binding` is used only to load the mappings of that default schema. Throws BadDataException when
// neither source names a schema.
ZoneHierarchyPtr getZoneHierarchy(const ADBindPtr& binding = {});
// Like `getZoneHierarchy`, but loads the hierarchy first if necessary. Use it for answers that
// depend on all zones. When the load fails, it throws an exception that `isConnectionFailure`
// accepts.
ZoneHierarchyPtr loadedZoneHierarchy();
// Returns the kind of the current hierarchy. Unlike `getZoneHierarchy`, it never creates a schema.
ZoneKind zoneKind();
// Returns the kind that the last load found, also in an earlier run of the agent, or `notLoaded`
// when the zone has never been loaded.
ZoneKind lastKnownZoneKind();

// Whether a zone of the current hierarchy is in the domain, whose name is in upper case. Like
// `zoneKind`, it never creates a schema.
bool isZoneDomain(const std::string& domain);

// Reads the zones from the directory, unless a complete hierarchy is loaded already. Returns true
// when the zones differ from those of the agent's last run; the caller must then flush the caches.
// Throws, and changes nothing, when the joined zone no longer exists or no controller could be
// reached.
bool loadZoneHierarchy();
// Loads the hierarchy now, and retries every 30 s on the queue "bg-SECOND" until it is complete.
// Failures are logged. After each successful load, `onLoaded` gets the result of
// `loadZoneHierarchy`.
void loadZoneHierarchyUntilComplete(std::function<void(bool changed)> onLoaded);
// Makes `contents` the hierarchy of this process, as the end of a load does.
void publishZoneHierarchy(ZoneHierarchy::Contents contents);
// Discards the hierarchy. It is called when the host has been moved to another zone.
void clearZoneHierarchy();

// Copies the multi-factor settings that `zone` lacks from its parent.
void mergeInheritableZoneAttrs(const ADObject& parent, const ADObject& zone);

}  // namespace zorv
