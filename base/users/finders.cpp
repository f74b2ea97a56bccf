#include "base/users/finders.h"

#include <krb5.h>

#include "base/binding/canonical_names.h"
#include "base/cache/object_helper.h"
#include "base/directory/caches.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/users/attributes.h"
#include "base/users/find.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper");

bool isCanonicalName(const std::string& name) {
    const size_t slash = name.find('/');
    const size_t dot = name.find('.');
    if (slash == name.npos || slash == 0 || dot == name.npos) {
        LOG(logger, DEBUG, "'%s' is not a canonical name", name.c_str());
        return false;
    }
    if (dot > slash) LOG(logger, DEBUG, "'%s' is not a canonical name (2)", name.c_str());
    return dot < slash;
}

// The key of the object or negative entry that the name index has for the name.
Guid indexOfCanonicalName(const std::string& name, std::string_view category) {
    ObjectHelper* helper = helperForCategory(category);
    const IDLookUp* indexes = helper ? helper->getIDLookUp() : nullptr;
    return indexes ? indexes->nameIndex().get(name) : Guid();
}

}  // namespace

bool canBeName(std::string_view name) { return !name.empty() && name.size() <= LONGEST_NAME; }

bool canBeUnixName(std::string_view name) {
    return canBeName(name) && name.find_first_of(FIELD_BREAKS) == name.npos;
}

BindingPtr bindingOf(std::string_view domain) {
    try {
        return getBinding(domain);
    } catch (const KerberosException& error) {
        if (error.rc() != KRB5_REALM_UNKNOWN) throw;
        return nullptr;
    }
}

ZoneHierarchyPtr zonesToAsk(CacheOps ops) {
    return has(ops, CacheOps::cacheOnly) ? getZoneHierarchy() : loadedZoneHierarchy();
}

bool zoneHasUnixObjects() {
    const ZoneHierarchyPtr zones = getZoneHierarchy();
    const ExtSchema& schema = *zones->getSchema(JOINED_ZONE_LEVEL);
    if (schema.supportsUnixObjects()) return true;
    LOG(logger, TRACE, "Schema %s does not support Unix objects", schema.getSchemaName().c_str());
    return false;
}

ADObject rememberMiss(std::string_view category, std::string_view attribute, std::string_view value,
                      CacheOps ops, std::string_view domain) {
    if (!has(ops, CacheOps::read | CacheOps::store) || has(ops, CacheOps::cacheOnly) ||
        !joinedDomain() || !getZoneHierarchy()->isComplete())
        return nullptr;
    const BindingPtr binding = domain.empty() ? dcBinding() : getBinding(domain);
    return binding->storeNegative(category, attribute, value);
}

void forgetMiss(const Guid& key) {
    if (const ADObject cached = dcCache().fetch(key); !cached.isNull() && cached.isNegative())
        dcCache().flush(cached);
}

ADObject rememberUnixMiss(std::string_view category, std::string_view attribute,
                          std::string_view value, CacheOps ops) {
    if (!has(ops, CacheOps::cacheOnly)) getZoneHierarchy()->requireAllZones(value);
    return rememberMiss(category, attribute, value, ops);
}

ADObject findEither(const std::function<ADObject()>& first, const std::function<ADObject()>& second,
                    CacheOps ops) {
    try {
        if (const ADObject found = first(); isUsable(found)) return found;
    } catch (const ZORVException& error) {
        if (!has(ops, CacheOps::read) || !isConnectionFailure(error)) throw;
        if (const ADObject found = second(); isUsable(found)) return found;
        throw;
    }
    return second();
}

ADObject findByCanonicalName(const std::string& name, std::string_view category, CacheOps ops) {
    if (!canBeName(name) || !isCanonicalName(name)) return nullptr;
    const Guid key = has(ops, CacheOps::read) ? indexOfCanonicalName(name, category) : Guid();
    if (!key.isNull()) {
        const ADObject cached = find(key, *getAttributesForCategory(category), ops);
        if (!cached.isNull() && cached.getString(PN::AD_CANONICALNAME) == name) return cached;
    }
    // The search for the DN has no form that keeps to the cache.
    if (has(ops, CacheOps::read | CacheOps::cacheOnly)) return nullptr;

    const BindingPtr binding = bindingOf(substringBefore(name, "/"));
    const AttrList attributes = getAttributesForCategory(category);
    const std::string dn =
        binding ? dnFromCanonical(name, *binding, std::string(category),
                                  {.ofDomain = *getAllAttrs(), .ofObject = *attributes})
                : "";
    if (dn.empty()) {
        LOG(logger, DEBUG, "Can't find object '%s'", name.c_str());
    } else if (const ADObject found = binding->fetch(dn, *attributes, ops); isUsable(found)) {
        forgetMiss(key);
        return found;
    }
    return rememberMiss(category, PN::AD_CANONICALNAME, name, ops,
                        binding ? binding->getDomain() : "");
}

}  // namespace zorv
