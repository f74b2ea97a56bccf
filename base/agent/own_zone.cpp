/*
 * Keeps the host's zone consistent between the settings, `joinedDomain` and the joined zone's
 * schema. `loadOwnZone` takes the zone from the settings. `searchAndStoreGUID` reads the computer
 * object, and a zone named there goes to `followZone`, which checks the zone and its schema before
 * it switches. A zone that fails these checks leaves the old one in force.
 */
#include "base/agent/own_zone.h"

#include "base/agent/flush.h"
#include "base/directory/find.h"
#include "base/directory/own_computer.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/ldap/errors.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"
#include "base/zones/zone_objects.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

// Stands for "no zone" in the setting.
constexpr char NULL_ZONE_GUID[] = "0123456789abcdef0123456789abcdef";

void save(std::string_view setting, std::string_view value) {
    saveSetting(setting, value, SettingAccess::open, /*retryOnFailure=*/true);
}

ExtSchemaPtr joinedSchema() { return getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL); }

std::string loadZoneSetting() {
    std::string zone = loadSetting("zone");
    // An older form has dashes: "12ab-34cd" would become "12ab34cd". The result is saved, so the
    // conversion happens once.
    if (std::erase(zone, '-') > 0) {
        LOG(logger, DEBUG, "Old kset.zone, converted to %s", zone.c_str());
        save("zone", zone);
    } else if (zone == "NULL") {
        zone = NULL_ZONE_GUID;
        LOG(logger, DEBUG, "Old kset.zone, convert 'NULL' to %s", zone.c_str());
        save("zone", zone);
    }
    return zone;
}

bool isKnownSchema(const std::string& spec) {
    try {
        // The created schema is dropped, since only the exception matters. Exceptions other than
        // BadDataException reach the caller.
        createSchema(spec, {}, JOINED_ZONE_LEVEL);
        return true;
    } catch (const BadDataException&) {
        return false;
    }
}

// Saves the zone with that GUID as the host's zone.
void followZone(const Guid& guid) {
    const std::string oldZone = requireJoinedDomain()->zone, newZone = guid.toString();
    // Throws in either case, so the code after a call of `refuse` doesn't run. The warning is left
    // out when the host is already in that zone.
    const auto refuse = [&](const std::string& reason) {
        if (newZone != oldZone)
            LOG(logger, WARN,
                "Unable to switch zone from \"%s\" to \"%s\", continue to use old zone GUID.",
                oldZone.c_str(), newZone.c_str());
        throw NotFoundException(reason);
    };
    const ADObject zone = findInOwnForest(guid, getZoneObjectAttributes(), defaultOps);
    if (!isUsable(zone)) refuse("Unable to get zone object using guid " + newZone + ".");
    const std::string newSchema = makeSchemaSpec(zone.getString(PN::ZORV_SCHEMA), zone);
    // With an unknown schema the host would be in no zone at all.
    if (!isKnownSchema(newSchema)) refuse("Unknown schema " + newSchema + " of " + zone.dn());
    LOG(logger, DEBUG, "using AD zone name: %s, previous zone name: %s", zone.dn().c_str(),
        loadSettingWithDefault("zonename", "").c_str());
    // Saved before the comparison below, so that a zone that was renamed but kept its GUID gets
    // its new name in the settings.
    save("zonename", zone.dn());
    const std::string oldSchema = loadSettingWithDefault("schema", "");
    // The schema is compared as well, because a zone can change its schema and keep its GUID.
    if (newZone == oldZone && newSchema == oldSchema) return;

    LOG(logger, INFO, "Changing zone from \"%s\"(schema=%s) to \"%s\"(schema=%s)", oldZone.c_str(),
        oldSchema.c_str(), newZone.c_str(), newSchema.c_str());
    updateJoinedDomain([&](JoinedDomain& joined) { joined.zone = newZone; });
    // From the next line on, nothing else shows that the cached users are those of the former zone.
    requireCacheFlush();
    save("zone", newZone);
    save("schema", newSchema);
    // `joinedSchema` asks for the hierarchy again, so the clearing comes first. In the reverse
    // order the new zone would be set on a schema that is then dropped.
    clearZoneHierarchy();
    joinedSchema()->setZoneName(newZone, /*clearContainer=*/true);
}

void readOwnComputer() {
    // Bypasses the cache, so that a zone assigned since the last read is noticed.
    const ADObject computer = findComputer(nullptr, UseCache::no);
    // The domain's SID is the computer's SID without its last number: S-1-5-21-1-2-3-1105 gives
    // S-1-5-21-1-2-3.
    const SID domainSid = computer.sid().domainSID();
    updateJoinedDomain([&](JoinedDomain& joined) {
        joined.computerGuid = computer.guid();
        joined.domainSid = domainSid;
    });
    LOG(logger, DEBUG, "Found machine account: %s", computer.guid().toDN().c_str());
    if (const std::string zone = computer.getString(PN::ZORV_ZONEGUID); !zone.empty())
        return followZone(Guid::fromString(zone));
    // A computer object without a zone is normal with these two schemas. With another one it is
    // reported as an error, and the zone from the settings stays.
    const std::string schema = joinedSchema()->getSchemaName();
    if (schema != NULL_SCHEMA && schema != AUTO_SCHEMA)
        LOG(logger, ERROR, "Zone guid not set in Computer attribute!");
}

}  // namespace

std::string loadOwnZone() {
    try {
        const std::string zone = loadZoneSetting();
        joinedSchema()->setZoneName(zone, /*clearContainer=*/true);
        return zone;
    } catch (const ZORVException&) {
        LOG(logger, ERROR, "Can't load zone info, using no zone");
        return {};
    }
}

void searchAndStoreGUID() {
    LOG(logger, DEBUG, "Searching for zone GUID");
    try {
        readOwnComputer();
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Unable to get our computer or zone GUID: %s", e.what());
        // A missing object or a refused zone ends here with the log entry.
        if (isConnectionFailure(e)) throw;
    }
}

}  // namespace zorv
