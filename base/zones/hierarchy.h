// The zones that this host takes its Unix data from: its own computer zone, if it has one, the zone
// that it joined, and the parents of that zone. Data of a nearer zone wins.
//
//   const auto zones = loadedZoneHierarchy();
//   for (const ExtSchemaPtr& schema : zones->schemas()) ...
//
// A ZoneHierarchy never changes. Take it once for an operation; a load publishes a new one.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/zones/ext_schema.h"

namespace zorv {

// A host without a zone counts as `classic` once that is known. `notLoaded` must never be treated
// as `classic`: the rules of classic zones let in users that a hierarchical zone keeps out.
enum class ZoneKind { notLoaded, classic, hierarchical };

class ZoneHierarchy final {
public:
    struct Contents {
        // By level. The computer zone's may be null, the joined zone's is not.
        std::vector<ExtSchemaPtr> levels;
        ZoneKind kind = ZoneKind::notLoaded;
        bool complete = false;
        // The level at which the nearest zone belongs that could not be read or has an unknown
        // schema. The zones beyond it still have their places in `levels`.
        std::optional<int> missingLevel{};
        ADObject zone{nullptr};
        ADObject computerZone{nullptr};
        ADObject computer{nullptr};
    };

    explicit ZoneHierarchy(Contents contents);

    ZoneKind kind() const { return m_contents.kind; }
    bool isLoaded() const { return kind() != ZoneKind::notLoaded; }
    // False also when it is not loaded.
    bool isHierarchical() const { return kind() == ZoneKind::hierarchical; }
    // Whether all levels could be read. Nothing may be deleted because an incomplete hierarchy
    // lacks it.
    bool isComplete() const { return m_contents.complete; }
    // Whether a zone is part of the hierarchy but could not be read, or has an unknown schema.
    bool lacksZone() const { return m_contents.missingLevel.has_value(); }
    // Whether such a zone belongs at `level` or nearer, so that it may override what `level` says.
    bool lacksZoneUpTo(int level) const { return lacksZone() && *m_contents.missingLevel <= level; }
    // To be called before "no zone has it" becomes an answer. When a zone is lacking, this throws
    // an exception that `isConnectionFailure` accepts.
    void requireAllZones(std::string_view sought) const;

    // Null for level 0 of a host without a computer zone. Throws SystemException beyond the deepest
    // level.
    const ExtSchemaPtr& getSchema(int level) const;
    // The schemas that there are, the nearest zone first.
    const std::vector<ExtSchemaPtr>& schemas() const { return m_schemas; }
    // The deepest level; 1 as long as it is not loaded.
    int getSchemaDepth() const { return static_cast<int>(m_contents.levels.size()) - 1; }
    // The level of a schema; -1 when it is none of this hierarchy.
    int getSchemaDepth(const ExtSchema& schema) const;

    // Copies of the objects as they were at the load; no object when there is none.
    ADObject zone() const;
    ADObject computerZone() const;
    ADObject computer() const;

    // The level whose zone holds the extension object of a user or group, -1 when none does. For
    // other objects 1. Always -1 without a zone, and as long as it is not loaded.
    int getZoneDepth(const ADObject& extension) const;
    // Appends the attributes that the zones need of objects of the category, unless `names` has
    // them.
    void addZoneAttributes(std::string_view category, AttributeList& names) const;
    // The prefix ids that the zones give to a domain, with commas between them.
    std::string getDomainIdFromMap(std::string_view domain) const;
    // A line for each zone, the most general one first.
    std::string getZoneInformation(bool withType) const;

    bool isHierarchicalZone(const ADObject& zone) const;
    // Asks the directory whether the joined zone is hierarchical.
    bool isZoneHierarchical(const ADBindPtr& binding) const;
    // Empty when the joined zone has no parent.
    std::string getParentZoneDN() const;

    // Multi-factor authentication. Until the load, the rules of hierarchical zones hold unless the
    // last load found a classic zone.
    bool isMfaEnabled() const;
    std::string getMfaCloudUrl() const;
    std::string getMfaTenantId() const;

private:
    bool followsClassicRules() const;

    Contents m_contents;
    std::vector<ExtSchemaPtr> m_schemas;
};

using ZoneHierarchyPtr = std::shared_ptr<const ZoneHierarchy>;

// The hierarchy as it is now; never null. Until the load it has the joined zone alone, made from
// the settings "schema" and "zone" or else from "quorad.default.schema". Only that default schema
// is handed `binding`. Throws BadDataException when neither names a schema.
ZoneHierarchyPtr getZoneHierarchy(const ADBindPtr& binding = {});
// The same for an answer that depends on all levels: loads the hierarchy if that has not happened
// yet. When it cannot, it throws an exception that `isConnectionFailure` accepts.
ZoneHierarchyPtr loadedZoneHierarchy();
// The kind of `getZoneHierarchy`, without making a schema.
ZoneKind zoneKind();
// What the last load found, also in an earlier run; `notLoaded` when there was none.
ZoneKind lastKnownZoneKind();

// Reads the zones from the directory, unless a complete hierarchy is loaded. Returns whether they
// are other zones than in the last run, so that the caches must be flushed. Throws, and leaves all
// as it was, when the joined zone is gone or a controller could not be reached.
bool loadZoneHierarchy();
// Loads it now, and again on the queue "bg-SECOND" until it is complete. Failures are logged.
// `onLoaded` gets the result of each load that did not fail.
void loadZoneHierarchyUntilComplete(std::function<void(bool changed)> onLoaded);
// Makes `contents` the hierarchy of this process, as the end of a load does.
void publishZoneHierarchy(ZoneHierarchy::Contents contents);
// Forgets all zones, for a host that was moved to another one.
void clearZoneHierarchy();

// Copies the multi-factor settings that `zone` lacks from its parent.
void mergeInheritableZoneAttrs(const ADObject& parent, const ADObject& zone);

}  // namespace zorv
