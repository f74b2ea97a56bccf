// Computer zones, the zone of a computer, and a computer's right to its own extension object.

#include <algorithm>

#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/ldap/names.h"
#include "base/schemas/items.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"
#include "base/system/security_descriptor.h"
#include "base/zones/zone_access.h"
#include "base/zones/zone_objects.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

constexpr int ZONE_EXISTS = 5;

// Builds the objects of a computer zone: the zone first, then its containers.
ADObjectList newComputerZone(const std::string& dn, const SID& computer,
                             const ADObject& prototype) {
    const ADObject zone(dn);
    zone[PN::AD_DISPLAYNAME] = marker::COMPUTER_ZONE;
    ADAttribute& settings = zone[PN::AD_DESCRIPTION];
    for (const std::string& text : prototype[PN::AD_DESCRIPTION])
        if (splitItem(text).name != item::PARENT_LINK) settings += text;
    settings += makeItem(item::PARENT_LINK, computer.toMSString());

    ADObjectList objects{zone};
    for (const char* name : {"Groups", "Users", "LocalGroups", "LocalUsers"})
        objects.push_back(childDN(zone, name, "cn"));
    for (const ADObject& object : objects) object[PN::AD_OBJECTCLASS] = PN::AD_CONTAINER;
    return objects;
}

// Without an agent, `binding` is asked.
ADObject fetchAncestor(const std::string& dn, const ADBindPtr& binding) {
    if (!joinedDomain()) return fetchThrough(binding, dn, getZoneObjectAttributes(), defaultOps);
    try {
        ADObject object =
            gcBinding()->fetch(dn, {PN::AD_DISPLAYNAME, PN::AD_OBJECTCATEGORY}, defaultOps);
        if (isUsable(object)) return object;
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "The global catalog cannot be asked for %s: %s", dn.c_str(),
            error.what());
    }
    LOG(logger, INFO,
        "Unable to find the zone container object using the GC. Retrying using the current DC!");
    // The ancestor may be a computer, and preparing that would search for its zone in turn.
    return getBinding(DN::domainFromDN(dn))
        ->fetch(dn, getZoneObjectAttributes(), CacheOps::unprepared);
}

// Returns the zone that contains the extension object, or a null object when none is found. Whoever
// may create a computer account can also create objects below it, which are in no zone.
ADObject zoneAbove(const std::string& extensionDN, const ADBindPtr& binding = {}) {
    for (std::string dn = DN::parent(extensionDN); !startsWith(dn, "DC=", Case::ignored);
         dn = DN::parent(dn)) {
        const ADObject ancestor = fetchAncestor(dn, binding);
        if (hasZoneMarker(ancestor)) return ancestor;
        if (!isUsable(ancestor)) {
            LOG(logger, WARN,
                "Unable to find the zone container object using the current GC and DC. Returning "
                "the Default Zone GUID.");
            return nullptr;
        }
        const std::string category = ancestor.category();
        if (category != AD_CONTAINER_CATEGORY && category != ZORV_ZONE_CATEGORY) break;
        if (DN::parent(dn) == dn) break;
    }
    LOG(logger, WARN, "Computer extension object %s moved outside of zone container!",
        extensionDN.c_str());
    return nullptr;
}

// Adds what is missing of the rights to read and write keywords and displayName.
void allowOwnData(ACList& rules, const SID& trustee) {
    constexpr uint32_t READ_AND_WRITE_PROPERTY = 0x30;
    // The schemaIDGUID of keywords, and that of displayName.
    for (const char* attribute :
         {"bf967993-0de6-11d0-a285-00aa003049e2", "bf967953-0de6-11d0-a285-00aa003049e2"}) {
        const ACEntry rule{.type = ACEntry::ALLOWED_OBJECT,
                           .mask = READ_AND_WRITE_PROPERTY,
                           .sid = trustee,
                           .objectFlags = ACEntry::OBJECT_TYPE,
                           .objectType = Guid::fromString(attribute)};
        if (!std::ranges::count(rules.entries(), rule)) rules.addEntry(rule);
    }
}

void grantAccess(Binding& binding, const std::string& dn, const std::string& link) {
    const SID trustee(link);
    if (trustee.empty()) throw BadDataException(dn + " has no valid parentLink");
    LOG(logger, TRACE, "Looking for ntSecurityDescriptor for extension object %s ....", dn.c_str());
    const ADObject object = binding.fetch({.dn = dn, .attributes = {PN::AD_NTSECURITYDESCRIPTOR}});
    // Writing a list with only the new rules would take away everybody else's access.
    if (object.isNull() || !object.hasValue(PN::AD_NTSECURITYDESCRIPTOR))
        throw BadDataException("The security descriptor of " + dn + " cannot be read");

    LOG(logger, TRACE, "Unmarsal ntSecurityDescriptor for extension object.");
    auto descriptor = SecurityDescriptor::parse(object.getString(PN::AD_NTSECURITYDESCRIPTOR));
    // Without a list, everybody has every right already.
    if (!descriptor.getDacl()) return;
    LOG(logger, DEBUG,
        "Create ACEntry to allow SID %s to read and write keyword and displayName property.",
        link.c_str());
    ACList rules = *descriptor.getDacl();
    allowOwnData(rules, trustee);
    descriptor.setDacl(rules);
    object[PN::AD_NTSECURITYDESCRIPTOR] = descriptor.marshal();
    binding.update(object, Modification::replaceOrRemove);
}

}  // namespace

ADObject VXQSchema::makeComputerZone(const ADObject& computer, const ADObject& prototype,
                                     const ADBindPtr& binding, IfExists ifExists) {
    const std::string host = computer.getString(PN::AD_DNSHOSTNAME);
    if (host.empty() || computer.sid().empty())
        throw BadDataException(computer.dn() + " needs a dNSHostName and a SID to have a zone");
    const ADBindPtr zoneBinding = getExtensionBinding(binding);
    const std::string dn = "CN=" + DN::escapeDNString(host) + ":zone," +
                           containerName(AD_COMPUTER_CATEGORY, zoneBinding);

    const ADObject existing =
        fetchThrough(zoneBinding, dn, getZoneObjectAttributes(), CacheOps::none);
    if (!existing.isNull()) {
        if (ifExists == IfExists::fail) throw AlreadyException(existing.dn(), ZONE_EXISTS);
        LOG(logger, DEBUG, "Remove existing computer zone %s", existing.dn().c_str());
    }
    LOG(logger, DEBUG, "Create computer zone: %s", dn.c_str());
    const ADObjectList objects = newComputerZone(dn, computer.sid(), prototype);
    addInPlaceOf(*zoneBinding, existing, objects);
    return objects.front();
}

bool VXQSchema::isOutsideOfZones(const ADObject& extension) {
    try {
        return zoneAbove(extension.dn()).isNull();
    } catch (const ZORVException& error) {
        if (!isConnectionFailure(error)) throw;
        return false;
    }
}

void VXQSchema::keepThoseInZones(ADObjectList& extensions, const ADBindPtr& binding) const {
    std::erase_if(extensions, [&](const ADObject& extension) {
        return zoneAbove(extension.dn(), binding).isNull();
    });
    const std::string own = knownZoneDN();
    std::ranges::stable_partition(extensions, [&](const ADObject& extension) {
        return !own.empty() && endsWith(extension.dn(), "," + own, Case::ignored);
    });
}

std::string VXQSchema::getZoneGuid(const ADObject& extension) {
    const std::string dn = extension.dn();
    {
        const std::lock_guard hold(m_zoneGuidMutex);
        if (const auto known = m_zoneGuids.find(dn); known != m_zoneGuids.end())
            return known->second;
    }
    if (!joinedDomain()) {
        LOG(logger, DEBUG, "getZoneGuid() returning default: %s", getZoneName().c_str());
        return getZoneName();
    }
    try {
        if (const ADObject zone = zoneAbove(dn); !zone.isNull()) {
            LOG(logger, DEBUG, "Found zone container %s", zone.dn().c_str());
            const std::lock_guard hold(m_zoneGuidMutex);
            return m_zoneGuids[dn] = zone.guid().toRealMSString();
        }
    } catch (const LDAPException& error) {
        LOG(logger, WARN,
            "Caught LDAPException while searching for zone guid: %s. Returning the Default Zone "
            "GUID.",
            error.what());
    }
    return getZoneName();
}

void VXQSchema::updateSecDesc4Extension(const ADBindPtr& binding, const ADObject&,
                                        const ADObject& extension) {
    if (!dynamic_cast<ADBinding*>(binding.get())) {
        LOG(logger, ERROR,
            "Can't find security descriptor for my zone object without a valid bind");
        throw ExtSchemaException(
            "Failed to update security descriptor for extension object " + extension.dn() + " ", 0);
    }
    try {
        grantAccess(*binding, extension.dn(),
                    substringBefore(fetchCramValue(extension, item::PARENT_LINK), ":"));
    } catch (const ZORVException& error) {
        LOG(logger, ERROR, "Failed to update the security descriptor for extension object ( %s)",
            error.what());
        throw ExtSchemaException("Failed to update security descriptor for extension object.", 0);
    }
}

}  // namespace zorv
