#include "base/zones/extend.h"

#include <set>

#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/object/unix_id.h"
#include "base/zones/conflicts.h"
#include "base/zones/name_policy.h"
#include "base/zones/slots.h"
#include "base/zones/zone_access.h"

namespace zorv {

static LogCategory logger("base.zonehier");

namespace {

// The zone data of one object, merged from the levels that have been read so far.
class Profile final {
public:
    explicit Profile(const ADObject& object);

    // Returns whether the levels beyond this one have nothing to add.
    bool addLevel(ExtSchema& schema, int level, const ADObject& extension);

    ADObject merged{nullptr};
    IdentityLevels from;
    GuidList extensions;
    ExtType type;

private:
    // A scratch copy into which each level's data is loaded, overwriting the previous level's.
    const ADObject m_work;
};

// Extension objects that were applied to an earlier copy may be gone.
void forgetExtensions(const ADObject& object) {
    if (!object.attributeExists(PN::ZORV_OBJECTEXTENDED)) return;
    for (const std::string& guid : object[PN::ZORV_OBJECTEXTENDED])
        object.erase(PN::ZORV_EXTENDEDOBJUSN + guid);
    object.erase(PN::ZORV_OBJECTEXTENDED);
}

Profile::Profile(const ADObject& object) : type(wantedExtType(object)), m_work(object.clone()) {
    ADObjectHelper::instance().removeRequiredAttrs(m_work);
    // The hash is not a required attribute, but one that the zone has dropped must no longer open
    // the account.
    m_work.erase(PN::ZORV_ALTPASSWORDHASH);
    // A computer is extended twice, and the second time must keep the record of the first.
    if (object.category() != AD_COMPUTER_CATEGORY) forgetExtensions(m_work);
}

bool Profile::addLevel(ExtSchema& schema, int level, const ADObject& extension) {
    LOG(logger, DEBUG, "fetchAndExtend found extension : %d", level);
    schema.loadAttributes(extension, m_work);
    m_work[PN::ZORV_DEPTH] = level;
    bool complete = false;
    if (merged.isNull())
        merged = m_work.clone();
    else
        complete = ADObjectHelper::instance().mergeInheritableAttrs(merged, m_work);

    if (from.id < 0 && merged.hasValue(idAttributeOf(merged.category()))) from.id = level;
    if (from.name < 0 && merged.hasValue(PN::ZORV_UNIXNAME)) from.name = level;
    recordExtension(merged, extension);
    extensions.push_back(extension.guid());
    if (type == ExtType::none) type = schema.getExtType(extension);
    return complete || !categoryHasZoneProfile(merged);
}

Profile readLevels(const ZoneHierarchy& zones, const ADObject& object, const ADBindPtr& binding,
                   CacheOps ops) {
    const bool isComputer = object.category() == AD_COMPUTER_CATEGORY;
    const int first = isComputer ? JOINED_ZONE_LEVEL : COMPUTER_ZONE_LEVEL;
    const int last = isComputer ? JOINED_ZONE_LEVEL : zones.getSchemaDepth();
    const bool inherits = !isComputer && categoryHasZoneProfile(object);

    Profile profile(object);
    for (int level = first; level <= last; ++level) {
        // A missing zone may override whatever the zones beyond it say.
        if (inherits && zones.lacksZoneUpTo(level)) break;
        const ExtSchemaPtr& schema = zones.getSchema(level);
        if (!schema) {
            LOG(logger, DEBUG, "fetchAndExtend, no schema at level %d", level);
            continue;
        }
        LOG(logger, DEBUG, "fetchAndExtend zone level %d", level);
        if (!schema->preExtendObject(object, binding)) continue;
        const ADObject extension = schema->fetchExtension(object, binding, ops);
        if (isUsable(extension) && profile.addLevel(*schema, level, extension)) break;
    }
    return profile;
}

bool hasValidIds(const ADObject& object) {
    for (const char* attribute : {PN::ZORV_UID, PN::ZORV_GID}) {
        if (!object.hasValue(attribute) || getUnixId(object, attribute)) continue;
        LOG(logger, WARN, "%s gets no Unix identity: its %s \"%s\" is not a valid id",
            object.dn().c_str(), attribute, object.getString(attribute).c_str());
        return false;
    }
    return true;
}

// Throws while a zone is missing that the object's identity may have come from, so that the cached
// identity is kept. An object whose data was removed from the readable zones loses its identity.
void requireZonesOfFormerIdentity(const ZoneHierarchy& zones, const ADObject& object,
                                  const ADObject& merged) {
    if (!zones.lacksZone()) return;
    // An object that has changed in the directory, if only by a logon, comes without its zone data.
    const ADObject former =
        object.hasValue(PN::ZORV_UNIXNAME) ? object : dcCache().fetch(object.guid());
    if (!isUsable(former) || !former.hasValue(PN::ZORV_UNIXNAME)) return;
    if (!merged.isNull() || zones.lacksZoneUpTo(former.getInt(PN::ZORV_DEPTH, 0)))
        zones.requireAllZones(object.dn());
}

bool hasRequiredData(const ADObject& object, const ADObject& merged) {
    if (merged.isNull()) {
        LOG(logger, DEBUG, "Missing extension object for %s", object.dn().c_str());
        return false;
    }
    ADObjectHelper& helper = ADObjectHelper::instance();
    if (helper.hasRequiredAttrs(merged)) return true;
    LOG(logger, DEBUG, "Missing the following required attributes for object %s:%s",
        object.dn().c_str(), helper.missingRequiredAttrs(merged).c_str());
    return false;
}

bool isNameTooLong(const std::string& name) {
    const auto limit = loginNameLimit();
    if (!limit || name.size() <= *limit) return false;
    LOG(logger, INFO, "Rejecting %s name exceeded login name max %zu", name.c_str(), *limit);
    return true;
}

// Returns `object` without its former zone data, read again from the directory if possible.
ADObject withoutZoneData(const ADObject& object, const ADBindPtr& binding) {
    LOG(logger, DEBUG, "extension object has been deleted.  Refetch original");
    const BindingPtr caching = asCachingBinding(binding);
    if (caching && !DN::isFakeObjDN(object.dn())) {
        const AttrList attributes = getAttributesForCategory(object.category());
        ADObject original = caching->fetch(object.dn(), *attributes, CacheOps::none);
        if (!original.isNull()) return original;
    }
    ADObject stripped = object.clone();
    stripUnixIdentity(stripped);
    return stripped;
}

BindingPtr bindingFor(const std::string& domain) {
    try {
        return getBinding(domain);
    } catch (const ZORVException&) {
        return dcBinding();
    }
}

}  // namespace

ADObject fetchAndExtend(const ADObject& object, const ADBindPtr& binding, CacheOps ops) {
    LOG(logger, DEBUG, "fetchAndExtend: %s", object.getString(PN::AD_SAMACCOUNTNAME).c_str());
    const std::string category = object.category();
    // Loading the hierarchy reads this host's computer object, which needs the joined zone alone.
    const auto zones =
        category == AD_COMPUTER_CATEGORY ? getZoneHierarchy() : loadedZoneHierarchy();
    const Profile profile = readLevels(*zones, object, binding, ops);
    const ADObject& merged = profile.merged;
    if (!merged.isNull() && !hasValidIds(merged)) return nullptr;
    if (!hasRequiredData(object, merged)) {
        requireZonesOfFormerIdentity(*zones, object, merged);
        return nullptr;
    }

    merged.erase(PN::ZORV_ALTKEY);
    merged[PN::ZORV_EXTENSIONSAPPLIED] =
        static_cast<int>(profile.type) | static_cast<int>(appliedExtType(object));

    const ExtType wanted = wantedExtType(object);
    if ((wanted != ExtType::user && wanted != ExtType::group) || !categoryHasZoneProfile(merged))
        return merged;
    if (conflictsWithNearerZone(*zones, merged, category, profile.from, ops, profile.extensions) ||
        isNameTooLong(merged.getString(PN::ZORV_UNIXNAME)))
        return nullptr;
    return merged;
}

void extendObject(ADObject& object, const ADBindPtr& binding, CacheOps ops) {
    try {
        ADObject extended = fetchAndExtend(object, binding, ops);
        if (!extended.isNull()) {
            checkExtendedObject(extended, ops);
            object = extended;
        } else if (matchesExtType(appliedExtType(object), wantedExtType(object))) {
            object = withoutZoneData(object, binding);
        }
    } catch (const std::exception& error) {
        LOG(logger, DEBUG, "Failed to load extended data for %s: %s", object.dn().c_str(),
            error.what());
        throw;
    }
}

void extendWithObjectBinding(ADObject& object, CacheOps ops) {
    if (!object.isNull()) extendObject(object, bindingFor(DN::domainFromDN(object.dn())), ops);
}

void checkExtendedObject(ADObject& object, CacheOps ops) {
    if (hasValidIds(object))
        postExtendObjectSlot()(object, ops);
    else
        stripUnixIdentity(object);
}

void recordExtension(const ADObject& target, const ADObject& extension) {
    const std::string guid = extension.guid().toString();
    ADAttribute& applied = target[PN::ZORV_OBJECTEXTENDED];
    std::set<std::string> guids(applied.begin(), applied.end());
    guids.insert(guid);
    applied = ADAttribute::Values(guids.begin(), guids.end());
    target[PN::ZORV_EXTENDEDOBJUSN + guid] = extension.getString(PN::AD_USNCHANGED, "X");
}

void stripUnixIdentity(const ADObject& object) {
    for (const char* attribute : {PN::ZORV_UNIXNAME, PN::ZORV_UID, PN::ZORV_GID})
        object.erase(attribute);
}

}  // namespace zorv
