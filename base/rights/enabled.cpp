#include "base/rights/enabled.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/snapshot.h"
#include "base/ldap/errors.h"
#include "base/rights/store.h"
#include "base/zones/hierarchy.h"
#include "safe/deadline.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.interface");

constexpr std::chrono::minutes FLAG_LIFETIME{1};

struct KnownFlag {
    std::string zoneDN;
    bool enabled;
    Deadline goodUntil;
};

Snapshot<KnownFlag>& knownFlag() {
    static auto& flag = *new Snapshot<KnownFlag>;
    return flag;
}

// Returns nothing when there is no store below `zoneDN`.
std::optional<bool> readFlagBelow(const std::string& zoneDN, StoreFlag flag) {
    try {
        const bool fresh = flag == StoreFlag::current && getStoreBinding(zoneDN)->checkConnection();
        const std::string record =
            OpenStore(zoneDN, fresh ? directoryOps : defaultOps, ZoneStyle::classic)
                .store.getString(PN::AD_MSDS_AZAPPLICATIONDATA);
        return !record.empty() && readStoreFlag(record);
    } catch (const NotFoundException&) {
        return std::nullopt;
    }
}

bool fetchStoreFlag(const std::string& zoneDN, StoreFlag flag) {
    if (const std::optional<bool> enabled = readFlagBelow(zoneDN, flag)) return *enabled;
    // A zone that was renamed or moved has taken its store along, and must go on restricting.
    const ADObject zone = currentJoinedZone();
    return isUsable(zone) && !equalNoCase(zone.dn(), zoneDN) &&
           readFlagBelow(zone.dn(), flag).value_or(false);
}

bool hasZoneSchema() {
    try {
        if (loadSetting("schema") != "NULL_AUTO") return true;
        LOG(logger, DEBUG, "Permora is not enabled in Auto Zone.");
    } catch (const std::exception& e) {
        LOG(logger, ERROR,
            "Cannot find VXQ schema type. Make sure machine is properly joined. Error: %s",
            e.what());
    }
    return false;
}

}  // namespace

bool IsStoreEnabled(StoreFlag flag) {
    const std::string zoneDN = loadSettingWithDefault("zonename", "");
    if (zoneDN.empty()) return false;
    auto known = knownFlag().get();
    if (known && known->zoneDN != zoneDN) known.reset();
    if (known && flag == StoreFlag::remembered && !known->goodUntil.hasPassed())
        return known->enabled;

    try {
        const bool enabled = fetchStoreFlag(zoneDN, flag);
        knownFlag().set({zoneDN, enabled, Deadline::after(FLAG_LIFETIME)});
        return enabled;
    } catch (const ZORVException& e) {
        if (!known || !isConnectionFailure(e)) throw;
        return known->enabled;
    }
}

std::optional<ZoneStyle> enabledZoneStyle(StoreFlag flag) {
    LOG(logger, DEBUG, "Checking Permora Enabled status");
    const ZoneKind kind = zoneKind();
    if (kind == ZoneKind::hierarchical) return ZoneStyle::hierarchical;
    if (!hasZoneSchema()) return std::nullopt;
    // The last run's "hierarchical" is trusted, since its rules are the stricter ones. This lets a
    // host start offline.
    if (kind == ZoneKind::notLoaded &&
        (lastKnownZoneKind() == ZoneKind::hierarchical || loadedZoneHierarchy()->isHierarchical()))
        return ZoneStyle::hierarchical;

    if (!Props().getBool(PN::XR_ENABLED, true)) {
        LOG(logger, DEBUG, "Permora disabled in config file");
        return std::nullopt;
    }
    return IsStoreEnabled(flag) ? std::optional(ZoneStyle::classic) : std::nullopt;
}

}  // namespace zorv::sam
