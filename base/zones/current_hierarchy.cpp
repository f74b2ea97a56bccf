// The hierarchy of this process: its initial form with only the joined zone, its loading, and the
// settings that describe it to the next run.

#include <ldap.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>

#include "base/cache/attribute_lists.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/setting.h"
#include "base/ldap/errors.h"
#include "base/zones/hierarchy_reader.h"
#include "base/zones/schema_registry.h"

namespace zorv {

static LogCategory logger("base.zonehier");

namespace {

constexpr char KEY_SETTING[] = "zonehier";
constexpr char KIND_SETTING[] = "zonekind";
// The watchdog stops the agent when it finds this file.
constexpr char STOP_MARKER[] = "/var/velmorix/do_stop_quorad";
constexpr std::chrono::seconds LOAD_WAIT{60};
constexpr std::chrono::seconds RETRY_INTERVAL{30};

class CurrentHierarchy final {
public:
    // Returns null until the first hierarchy has been made.
    ZoneHierarchyPtr get() const {
        const std::lock_guard hold(m_mutex);
        return m_hierarchy;
    }

    void set(ZoneHierarchyPtr next) {
        const std::lock_guard hold(m_mutex);
        m_hierarchy.swap(next);
    }

    // Publishes `next` if `expected` is still the current hierarchy. Returns whether it was.
    bool replace(const ZoneHierarchyPtr& expected, ZoneHierarchyPtr next) {
        const std::lock_guard hold(m_mutex);
        if (m_hierarchy != expected) return false;
        m_hierarchy.swap(next);
        return true;
    }

    Gate loading{"loading the zone hierarchy"};
    // True when a load has found changed zones and `loadZoneHierarchy` has not yet reported that.
    std::atomic<bool> changed{false};

private:
    mutable std::mutex m_mutex;
    ZoneHierarchyPtr m_hierarchy;
};

CurrentHierarchy& current() {
    static auto& current = *new CurrentHierarchy;
    return current;
}

ExtSchemaPtr schemaFromSettings() {
    const std::string spec = loadSetting("schema");
    const std::string zone = loadSetting("zone");
    ExtSchemaPtr schema = createSchema(spec, {}, JOINED_ZONE_LEVEL);
    if (!schema) {
        LOG(logger, ERROR, "Zones of schema %s are no longer read: this host has no Unix data",
            spec.c_str());
        schema = createSchema(NULL_SCHEMA, {}, JOINED_ZONE_LEVEL);
    }
    schema->setZoneName(zone, true);
    return schema;
}

ExtSchemaPtr defaultSchema(const ADBindPtr& binding) {
    const std::string spec = Props().getProperty(PN::QUORAD_DEFAULT_SCHEMA, GENERIC_SCHEMA);
    LOG(logger, INFO, "No pre-existing zone or schema info.  Default to %s.", spec.c_str());
    ExtSchemaPtr schema = createSchema(spec, {}, JOINED_ZONE_LEVEL);
    if (!schema) throw BadDataException("Zones of schema " + spec + " are no longer read");
    if (binding) schema->loadSchemaMappings(binding);
    return schema;
}

ExtSchemaPtr joinedZoneSchema(const ADBindPtr& binding) {
    try {
        return schemaFromSettings();
    } catch (const ZORVException&) {
        return defaultSchema(binding);
    }
}

void stopAgentIfConfigured() {
    if (!Props().getBool(PN::QUORAD_EXIT_ON_INCOMPLETE_ZONE_HIERARCHY, false)) return;
    LOG(logger, INFO,
        "Notify vxqwatch to stop quorad because zone hierarchy is not loaded completely.");
    try {
        writeFile(STOP_MARKER, "", 0600);
    } catch (const ZORVException&) {
        LOG(logger, WARN, "Failed to notify vxqwatch to stop quorad.");
    }
}

void remember(const char* setting, std::string_view value) {
    try {
        saveSetting(setting, value, SettingAccess::open, true);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Failed to write kset.%s: %s", setting, error.what());
    }
}

std::string lastKey() {
    try {
        return loadSetting(KEY_SETTING);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Cannot read last zone hierarchy: %s", error.what());
        return {};
    }
}

// The text includes the zone's GUID, so that it no longer matches once the host is in another zone.
std::string kindText(ZoneKind kind) {
    return (kind == ZoneKind::classic ? "classic:" : "hierarchical:") +
           loadSettingWithDefault("zone", "");
}

void compareWithLastRun(const ZoneChain& chain) {
    const bool isHierarchical = chain.contents.kind == ZoneKind::hierarchical;
    const std::string last = lastKey();
    remember(KEY_SETTING, isHierarchical ? chain.key : "");
    remember(KIND_SETTING, kindText(chain.contents.kind));
    if (!isHierarchical || last.empty() || last == chain.key) return;
    LOG(logger, INFO, "zone hierarchy changes detected");
    current().changed = true;
}

// Returns false when the hierarchy was cleared meanwhile, so that `chain` is of another zone.
bool publish(const ZoneChain& chain, const ZoneHierarchyPtr& before) {
    const auto& levels = chain.contents.levels;
    for (size_t level = chain.firstLevelWithoutGroups; level < levels.size(); ++level)
        levels[level]->setSchemaFlags(SKIP_GROUPS_FLAG);
    if (!current().replace(before, std::make_shared<const ZoneHierarchy>(chain.contents)))
        return false;
    resetAttributeLists();

    // Only the daemon saves the key. If another program did, the daemon would miss the change and
    // not flush its caches.
    const JoinedDomainPtr agent = joinedDomain();
    if (!agent || !agent->isDaemon) return true;
    if (chain.isBroken) stopAgentIfConfigured();
    if (chain.contents.complete) compareWithLastRun(chain);
    return true;
}

// Loads the hierarchy unless `isGoodEnough` holds for it, perhaps after another thread's load.
ZoneHierarchyPtr loadUnless(bool (ZoneHierarchy::*isGoodEnough)() const) {
    if (current().loading.isOccupied()) LOG(logger, DEBUG, "Waiting others loading Zone hierarchy");
    const Gate::Pass pass = current().loading.enter(Deadline::after(LOAD_WAIT));
    for (;;) {
        const ZoneHierarchyPtr before = getZoneHierarchy();
        if (((*before).*isGoodEnough)()) {
            LOG(logger, DEBUG, "Zone hierarchy already loaded");
            return before;
        }
        if (publish(readZoneChain(before->getSchema(JOINED_ZONE_LEVEL)), before))
            if (ZoneHierarchyPtr loaded = getZoneHierarchy(); loaded->isLoaded()) return loaded;
    }
}

}  // namespace

ZoneHierarchyPtr getZoneHierarchy(const ADBindPtr& binding) {
    for (;;) {
        if (ZoneHierarchyPtr hierarchy = current().get()) return hierarchy;
        const ZoneHierarchy::Contents joinedOnly{.levels = {nullptr, joinedZoneSchema(binding)}};
        current().replace(nullptr, std::make_shared<const ZoneHierarchy>(joinedOnly));
    }
}

ZoneHierarchyPtr loadedZoneHierarchy() {
    try {
        ZoneHierarchyPtr hierarchy = getZoneHierarchy();
        return hierarchy->isLoaded() ? hierarchy : loadUnless(&ZoneHierarchy::isLoaded);
    } catch (const ZORVException& error) {
        if (isConnectionFailure(error)) throw;
        // Callers would take other errors, such as "zone not found", to mean that their object does
        // not exist.
        throw LDAPException(std::string("The zone hierarchy is not loaded: ") + error.what(),
                            LDAP_UNAVAILABLE);
    }
}

bool isZoneDomain(const std::string& domain) {
    const ZoneHierarchyPtr hierarchy = current().get();
    return hierarchy && std::ranges::any_of(hierarchy->schemas(), [&](const ExtSchemaPtr& schema) {
               return schema->knownZoneDomain() == domain;
           });
}

ZoneKind zoneKind() {
    const ZoneHierarchyPtr hierarchy = current().get();
    return hierarchy ? hierarchy->kind() : ZoneKind::notLoaded;
}

ZoneKind lastKnownZoneKind() {
    if (const ZoneKind kind = zoneKind(); kind != ZoneKind::notLoaded) return kind;
    const std::string saved = loadSettingWithDefault(KIND_SETTING, "");
    for (const ZoneKind kind : {ZoneKind::classic, ZoneKind::hierarchical})
        if (saved == kindText(kind)) return kind;
    return ZoneKind::notLoaded;
}

bool loadZoneHierarchy() {
    LOG(logger, DEBUG, "Loading Zone hierarchy: (loaded:%s)",
        boolToString(zoneKind() != ZoneKind::notLoaded).c_str());
    loadUnless(&ZoneHierarchy::isComplete);
    return current().changed.exchange(false);
}

void loadZoneHierarchyUntilComplete(std::function<void(bool changed)> onLoaded) {
    try {
        onLoaded(loadZoneHierarchy());
        if (getZoneHierarchy()->isComplete()) return;
    } catch (const ZORVException& error) {
        LOG(logger, ERROR, "Failure to load zone hierarchy during postStart: %s", error.what());
    }
    if (isShuttingDown()) return;
    postEvent(
        "LoadZoneHierarchy", RETRY_INTERVAL,
        [onLoaded] { loadZoneHierarchyUntilComplete(onLoaded); }, /*deDup=*/true,
        /*periodic=*/false, "bg-SECOND");
}

void publishZoneHierarchy(ZoneHierarchy::Contents contents) {
    current().set(std::make_shared<const ZoneHierarchy>(std::move(contents)));
    resetAttributeLists();
}

void clearZoneHierarchy() {
    current().set(nullptr);
    resetAttributeLists();
}

}  // namespace zorv
