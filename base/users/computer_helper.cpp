/*
 * Handles computer objects as users that have an extension in the joined zone. prepare extends the
 * object as a computer and hands it to UserObjectHelper, and addExtendedObject settles the zone of
 * the schema before the base class takes over. getZoneContainer finds the zone that an extension
 * lies in. The methods share the schema of the joined zone, and once it has a zone name, a
 * computer of another zone is refused.
 */
#include "base/users/computer_helper.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/zones/hierarchy.h"
#include "base/zones/zone_objects.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.computer");

ExtSchemaPtr joinedSchema() { return getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL); }

// Null when the object is no zone or may not be read.
ADObject fetchZone(const std::string& dn, Binding& binding) {
    try {
        const ADObject object = binding.fetch({dn, getZoneObjectAttributes()});
        if (isUsable(object) &&
            object.getString(PN::AD_DISPLAYNAME).starts_with(ZONE_MARKER_PREFIX))
            return object;
    } catch (const LDAPException& error) {
        // A lost connection says nothing about this entry. Swallowing it would let
        // getZoneContainer climb on and report that no zone exists.
        if (isConnectionFailure(error)) throw;
        LOG(logger, WARN, "Caught LDAPException while searching for zone guid: %s", error.what());
    }
    return nullptr;
}

}  // namespace

ComputerObjectHelper::ComputerObjectHelper() : UserObjectHelper("computer") {}

ComputerObjectHelper& ComputerObjectHelper::instance() {
    // Never deleted, so the helper stays usable while static objects are destroyed at exit.
    static auto& helper = *new ComputerObjectHelper;
    return helper;
}

void ComputerObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    if (fresh.isNegative()) return;
    // Comes before the user preparation, so this step is done even when that one ends in an
    // exception caught below.
    extendAs(ExtType::computer, fresh, ops);
    try {
        UserObjectHelper::prepare(fresh, previous, ops);
    } catch (const LDAPNoSuchObjectException& error) {
        LOG(logger, DEBUG, "Computer %s is not prepared as a user: %s", fresh.dn().c_str(),
            error.what());
    } catch (const NotFoundException& error) {
        // The joined zone was deleted. The computer object itself tells where the host is now.
        LOG(logger, DEBUG, "Computer %s is not prepared as a user: %s", fresh.dn().c_str(),
            error.what());
    }
}

ADObject ComputerObjectHelper::addExtendedObject(const ADObject& computer, ADBind& binding) {
    const std::string zone = computer.getString(PN::ZORV_ZONEGUID);
    if (zone.empty()) return nullptr;
    const ExtSchemaPtr schema = joinedSchema();
    const std::string joinedZone = schema->getZoneName();
    constexpr bool LOOK_UP_CONTAINER = true;
    // A schema without a zone takes the computer's. Otherwise the GUIDs are compared as parsed
    // values, not as text.
    if (joinedZone.empty())
        schema->setZoneName(zone, LOOK_UP_CONTAINER);
    else if (Guid::fromString(joinedZone) != Guid::fromString(zone))
        throw BadDataException(VS("zone mismatch between computer object and schema: %s != %s",
                                  zone.c_str(), joinedZone.c_str()),
                               0);
    const ScopedExtensionsFilter filter(computer, ExtType::computer);
    return UserObjectHelper::addExtendedObject(computer, binding);
}

ADObject ComputerObjectHelper::getZoneContainer(const ADObject& extension, Binding& binding) {
    // Starts at the extension's parent and climbs until a name is its own parent. For
    // cn=web1,cn=Computers,cn=z it tries cn=Computers,cn=z and then cn=z, so the nearest zone
    // wins.
    for (std::string dn = extension.dn(); DN::parent(dn) != dn;) {
        dn = DN::parent(dn);
        const ADObject zone = fetchZone(dn, binding);
        if (zone.isNull()) continue;
        LOG(logger, DEBUG, "Found zone container %s", zone.dn().c_str());
        const ScopedExtensionsFilter filter(zone, ExtType::anyZone);
        joinedSchema()->applyExtension(zone, zone);
        zone[PN::ZORV_ZONEGUID] = zone.guid().toString();
        return zone;
    }
    LOG(logger, WARN, "Unable to determine zone container for computer extension %s",
        extension.dn().c_str());
    // Also reached when a zone on the way could not be read, since fetchZone returns null for that
    // too.
    throw ZoneNotFoundException(
        VS("Cannot find Halvard zone for extension object %s.", extension.dn().c_str()),
        ZoneNotFoundExceptionNoSuchZone);
}

void ComputerObjectHelper::updateExtensionSecDesc(const ADObject& computer,
                                                  const ADObject& extension,
                                                  const ADBindPtr& binding) {
    joinedSchema()->updateSecDesc4Extension(binding, computer, extension);
}

void ComputerObjectHelper::loadTargetAttrs(const ADObject& computer) {
    joinedSchema()->loadTargetAttributes(computer);
}

}  // namespace zorv
