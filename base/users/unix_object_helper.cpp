#include "base/users/unix_object_helper.h"

#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/finders.h"
#include "base/users/override_list.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper");

// The seconds for which "has no Unix identity" is cached while a zone that may give one is missing.
constexpr int64_t AGE_WHILE_ZONE_IS_MISSING = 30;

// The first answer that `ask` gives, from the nearest zone to the farthest.
ADObject askZones(CacheOps ops, const std::function<ADObject(ExtSchema&)>& ask) {
    const ZoneHierarchyPtr zones = zonesToAsk(ops);
    for (const ExtSchemaPtr& schema : zones->schemas())
        if (const ADObject found = ask(*schema); isUsable(found)) return found;
    return nullptr;
}

// Whether an object that a zone knows as `alias` is the one that was asked for as `name`. A renamed
// object is still found under the name that it has in the zone.
bool answersToName(const ADObject& object, const std::string& name, const std::string& alias) {
    if (!isUsable(object) || !object.hasValue(PN::ZORV_UNIXNAME)) return false;
    if ((alias == name || getUnixName(object) == name) &&
        NssOverridingNameMatchesObj(alias, object))
        return true;
    LOG(logger, DEBUG, "Unix name %s was changed to %s, therefore reject %s", name.c_str(),
        getUnixName(object).c_str(), object.category().c_str());
    return false;
}

}  // namespace

UnixObjectHelper::UnixObjectHelper(const Kind& kind, std::string_view ageSuffix)
    : ZoneDataHelper(kind.category, ageSuffix),
      IDLookUp(kind.idIndex, kind.nameIndex),
      m_kind(kind) {}

// Returns the cached object with the GUID `key` if `isAnswer` still holds for it, and otherwise the
// result of `search`.
ADObject UnixObjectHelper::findCachedOr(const Guid& key, CacheOps ops, const Test& isAnswer,
                                        const std::function<ADObject()>& search) {
    try {
        if (!key.isNull()) {
            const ADObject cached = find(key, *getAttributesForCategory(category()), ops);
            if (!cached.isNull() && isAnswer(cached)) return cached;
        }
        const ADObject found = search();
        if (isUsable(found)) forgetMiss(key);
        return found;
    } catch (const ZORVException& error) {
        if (key.isNull() || !isConnectionFailure(error)) throw;
        const ADObject cached = dcCache().fetch(key);
        // A partial user has not passed the checks of visibility and shell yet.
        if (!isUsable(cached) || !isAnswer(cached) ||
            cached.getBool(PN::ZORV_PARTIALUSERINFO, false))
            throw;
        LOG(logger, DEBUG, "Disconnected, return the object '%s' <GUID=%s> in cache",
            getUnixName(cached).c_str(), key.toString().c_str());
        return cached;
    }
}

ADObject UnixObjectHelper::findByUnixID(uint32_t id, CacheOps ops) {
    LOG(logger, TRACE, "findByUnixID: uid=%u category=%s cacheOps=0x%x", id, m_kind.category,
        bitsOf(ops));
    return findCachedOr(
        has(ops, CacheOps::read) ? lookupID(id) : Guid(), ops,
        [&](const ADObject& object) { return getUnixId(object, m_kind.idAttribute) == id; },
        [&] { return searchByID(id, ops); });
}

ADObject UnixObjectHelper::findByUnixName(const std::string& name, CacheOps ops) {
    LOG(logger, TRACE, "findByUnixName: name=%s category=%s, cacheOps=0x%x", name.c_str(),
        m_kind.category, bitsOf(ops));
    return findCachedOr(
        has(ops, CacheOps::read) ? indexOf(name) : Guid(), ops,
        [&](const ADObject& object) { return getUnixName(object) == name; },
        [&] { return searchByName(name, ops); });
}

ADObject UnixObjectHelper::searchByID(uint32_t id, CacheOps ops) const {
    const auto ifItHasTheId = [&](const ADObject& found) -> ADObject {
        if (!isUsable(found)) return nullptr;
        if (getUnixId(found, m_kind.idAttribute) == id) return found;
        LOG(logger, DEBUG, "%s's UID/GID %u was changed to %s, therefore reject %s",
            getUnixName(found).c_str(), id, found.getString(m_kind.idAttribute).c_str(),
            m_kind.category);
        return nullptr;
    };
    const std::string alias = aliasOf(id);
    if (alias.empty())
        return askZones(ops, [&](ExtSchema& zone) {
            return ifItHasTheId(zone.findByUnixID(id, m_kind.category, ops));
        });

    LOG(logger, DEBUG, "Object with id %u has an override name of '%s'", id, alias.c_str());
    const ADObject found = askZones(ops, [&](ExtSchema& zone) {
        return ifItHasTheId(zone.findByUnixName(alias, m_kind.category, ops));
    });
    return isUsable(found) ? found : ifItHasTheId(findByADName(alias, ops));
}

ADObject UnixObjectHelper::searchByName(const std::string& name, CacheOps ops) const {
    const std::string alias = aliasOf(name);
    if (alias != name) {
        if (const std::string further = aliasOf(alias); further != alias) {
            LOG(logger, WARN,
                "Recursion detected in passwd/group override file: %s and %s. Use samAccoutNames "
                "to guarantee uniqueness",
                further.c_str(), alias.c_str());
            return nullptr;
        }
        LOG(logger, DEBUG, "Using override name '%s' for '%s'", alias.c_str(), name.c_str());
    }
    const auto ifItHasTheName = [&](const ADObject& found) {
        return answersToName(found, name, alias) ? found : nullptr;
    };
    const ADObject found = askZones(ops, [&](ExtSchema& zone) {
        return ifItHasTheName(zone.findByUnixName(alias, m_kind.category, ops));
    });
    return isUsable(found) || alias == name ? found : ifItHasTheName(findByADName(alias, ops));
}

void UnixObjectHelper::extendAs(ExtType type, ADObject& object, CacheOps ops) {
    const ScopedExtensionsFilter filter(object, type);
    extendWithObjectBinding(object, ops);
    if (!object.hasValue(PN::ZORV_UNIXNAME) && getZoneHierarchy()->lacksZone())
        expireNoLaterThan(object, wallSeconds() + AGE_WHILE_ZONE_IS_MISSING);
}

bool UnixObjectHelper::hasProfileValue(const ADObject& object, std::string_view attribute) {
    if (attribute == PN::ZORV_UID || attribute == PN::ZORV_GID)
        return getUnixId(object, attribute).has_value();
    return object.hasValue(attribute);
}

std::string UnixObjectHelper::missingRequiredAttrs(const ADObject& object) {
    std::string missing;
    for (const std::string_view attribute : m_kind.requiredAttributes)
        if (!hasProfileValue(object, attribute)) missing.append(" ").append(attribute);
    return missing;
}

bool UnixObjectHelper::inherit(const ADObject& target, const ADObject& source,
                               std::span<const std::string_view> names) {
    if (logger.isLevelEnabled(Logger::TRACE))
        for (const std::string_view name : names)
            if (source.hasValue(name) && !target.hasValue(name))
                LOG(logger, TRACE, "Taking %s (%s) from depth %d", std::string(name).c_str(),
                    source.getString(name).c_str(), source.getInt(PN::ZORV_DEPTH, -1));
    return copyAttrsIfAbsent(target, source, names);
}

}  // namespace zorv
