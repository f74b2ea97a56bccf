// From an extension object to its target, and the writing of extension objects.

#include <ldap.h>

#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/slots.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/zones/conflicts.h"
#include "base/zones/extend.h"
#include "base/zones/name_policy.h"
#include "base/zones/zone_access.h"
#include "base/zones/zone_data_helper.h"

namespace zorv {

static LogCategory logger("base.schema");

void ExtSchema::applyExtension(const ADObject& extension, const ADObject& target) {
    loadAttributes(extension, target);
    recordExtension(target, extension);
}

void ExtSchema::markExtensionsApplied(const ADObject& extension) const {
    if (!extension.isNull() && appliedExtType(extension) == ExtType::none)
        extension[PN::ZORV_EXTENSIONSAPPLIED] = static_cast<int>(getExtType(extension));
}

bool ExtSchema::wasLastExtendedBy(const ADObject& object, const ADObject& extension) const {
    const ExtType type = getExtType(extension);
    return (type != ExtType::user && type != ExtType::group) ||
           object.getString(PN::ZORV_OBJECTEXTENDEDLAST) == extension.guid().toString();
}

namespace {

// The cached copy of a target may have been extended before its extension object changed.
ADObject refreshedTarget(const ADObject& cached, const std::string& dn,
                         const AttributeList& attributes, CacheOps ops) {
    try {
        ADObject target = find(dn, attributes, refreshOps);
        if (isUsable(target)) ADObjectHelper::instance().prepare(target, nullptr, ops);
        return target;
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Keeping the cached copy of %s: %s", dn.c_str(), error.what());
        return cached;
    }
}

// A user may have more Unix identities than one. Each further one is cached under the key in the
// "altGuid" item of its extension object.
ADObject withSecondaryIdentity(ExtSchema& schema, const ADObject& extension, const ADObject& user,
                               std::string_view category, CacheOps ops) {
    const int level = schema.getZoneLevel();
    const auto zones = loadedZoneHierarchy();
    if (zones->lacksZoneUpTo(level)) zones->requireAllZones(extension.dn());

    ADObject identity = user.clone();
    // Overrides and the access decision are each identity's own.
    identity.erase(PN::ZORV_OVERRIDDENNAME);
    identity.erase(PN::ZORV_SYSRIGHTSACQUIRED);
    schema.applyExtension(extension, identity);
    const ADObject former = dcCache().fetch(cacheKey(identity));
    if (category == AD_USER_CATEGORY) {
        // Unix groups depend on the identity's name and primary group.
        identity.erase(PN::ZORV_UNIXMEMBERSHIPACQUIRED);
        // Logons under this identity have written to the copy that is overwritten below.
        if (isUsable(former) && former.guid() == identity.guid())
            ADObjectHelper::instance().preserveLocalAttrs(identity, former, ops);
    }
    if (zones->isHierarchical() &&
        conflictsWithNearerZone(*zones, identity, category, {.id = level, .name = level}, ops))
        return nullptr;

    checkExtendedObject(identity, ops);
    attributeSanityCheck(identity);
    // The shell comes last, so that no override brings back a shell that the user was refused. The
    // mark stays when the shell cannot be decided on this thread now.
    identity[PN::ZORV_PARTIALUSERINFO] = true;
    setShellSlot()(identity, ops);
    identity.setIndexed(false);
    if (has(ops, CacheOps::store)) storePrepared(dcCache(), identity, former);
    return identity;
}

}  // namespace

ADObject ExtSchema::fetchTarget(const ADObject& extension, std::string_view category,
                                CacheOps ops) {
    const std::string dn = getTargetDN(extension);
    if (dn.empty()) return nullptr;
    if (dn == extension.dn()) return extension;

    const AttrList attributes = getAttributesForCategory(category);
    ADObject target = find(dn, *attributes, ops);
    if (isUsable(target) && has(ops, CacheOps::read) && zoneKind() == ZoneKind::classic &&
        objectChanged(target, extension, true))
        target = refreshedTarget(target, dn, *attributes, ops);
    if (isUsable(target) && !fetchCramValue(extension, PN::AD_ALTGUID).empty())
        target = withSecondaryIdentity(*this, extension, target, category, ops);
    if (!isUsable(target)) return nullptr;

    if (ADObjectHelper::instance().hasRequiredAttrs(target)) return target;
    LOG(logger, DEBUG, "Object %s does not have all required attributes, ignoring!",
        target.dn().c_str());
    return nullptr;
}

ADObject ExtSchema::addExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                      IfExists ifExists) {
    const ADBindPtr zoneBinding = getExtensionBinding(binding);
    LOG(logger, DEBUG, "Creating extension object for %s", target.dn().c_str());
    ADObject extension = makeExtendedObject(target, zoneBinding);
    if (extension.isNull()) return extension;

    ADObject existing(nullptr);
    if (ifExists == IfExists::replace)
        existing =
            fetchThrough(zoneBinding, extension.dn(), *getMinimalAttrs(), CacheOps::unprepared);
    addInPlaceOf(*zoneBinding, existing, {extension});
    return extension;
}

ADObject ExtSchema::fetchStoredExtension(const ADObject& target, const ADBindPtr& binding) {
    const std::string key = target.getString(PN::ZORV_ALTKEY);
    if (key.empty()) return fetchExtension(target, binding, CacheOps::none);
    for (const ADObject& each :
         getExtensionObjects({target.sid().toMSString()}, binding, CacheOps::none, ExtType::user))
        if (fetchCramValue(each, PN::AD_ALTGUID) == key) return each;
    return nullptr;
}

ADObject ExtSchema::updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                         Modification modification) {
    const ADBindPtr zoneBinding = getExtensionBinding(binding);
    LOG(logger, DEBUG, "Updating extension object for %s", target.dn().c_str());
    ADObject extension = makeExtendedObject(target, zoneBinding);
    if (extension.isNull()) return extension;

    // Other tools don't name an extension object after the Unix name, so it has to be looked up.
    const ADObject current = fetchStoredExtension(target, zoneBinding);
    if (current.isNull())
        throw NotFoundException(target.dn() + " has no extension object in zone " +
                                getZoneContainer(zoneBinding));
    if (modification == Modification::replaceOrRemove || modification == Modification::replace)
        keepUnknownItems(current, extension);
    extension.setGuid(current.guid());
    ADAttribute& name = extension[PN::AD_CN];
    if (name.isDirty() && name != current[PN::AD_CN])
        zoneBinding->rename(current, DN::escapeDNString(extension.getString(PN::AD_CN)));
    else
        extension[PN::ZORV_DN] = current.dn();
    name.setClean();
    zoneBinding->update(extension, modification);
    return extension;
}

void ExtSchema::removeExtendedObject(const ADObject& target, const ADBindPtr& binding) {
    LOG(logger, DEBUG, "Removing extension object for %s", target.dn().c_str());
    try {
        const ADObject extension = fetchStoredExtension(target, binding);
        const ADBindPtr zoneBinding = getExtensionBinding(binding);
        if (zoneBinding && !extension.isNull() && extension.dn() != target.dn())
            zoneBinding->remove(extension, TreeDelete::no);
    } catch (const LDAPException& error) {
        if (error.rc() != LDAP_NO_SUCH_OBJECT && !isLDAPReferralError(error)) throw;
    }
}

}  // namespace zorv
