/*
 * Builds, caches and removes placeholder objects, whose GUIDs are derived from a SID string or
 * from a lower-case user principal name. A look-up by SID prefers a real cached object that has
 * the SID in its history, then a cached placeholder that has not expired. Otherwise a new
 * placeholder is prepared, and it is stored only if the zone knows it and its home domain is not
 * closed. A look-up by name fills the object from the name and domain it is given.
 */
#include "base/directory/foreign_objects.h"

#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/domains/closed_domains.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/user_names.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

// The same name always gives the same GUID, so that the cache finds its placeholder again.
Guid placeholderGuid(std::string_view name) {
    // A different namespace would give each name a different GUID, and placeholders cached earlier
    // would no longer be found.
    static const Guid nameSpace("88ec80b206c7589bbf7637908bfe0123");
    return Guid::generateByName(nameSpace, name);
}

std::string placeholderContainer(std::string_view domain) {
    return PN::FOREIGN_USER_DN + ("," + DN::dnFromDomain(domain));
}

ADObject newPlaceholder(const SID& sid, const Guid& guid) {
    const std::string dn = DN::extendedDN(
        guid, sid, "CN=" + guid.toString() + "," + placeholderContainer(joinedDomainName()));
    LOG(logger, DEBUG, "Creating foreign user object dn %s", dn.c_str());
    // The const covers only the handle; attributes can still be set through it.
    const ADObject object(dn);
    object[PN::ZORV_OBJECTCATEGORY] = AD_USER_CATEGORY;
    object[PN::ZORV_ZORVLDAPFILTER] = sid.toMSString();
    object[PN::ZORV_SERVER] = "foreignServer:";
    object[PN::ZORV_FAKEOBJECT] = true;
    object[PN::ZORV_ATTRHASH] = getAttrListId(*getAttributesForCategory(AD_USER_CATEGORY));
    return object;
}

// Meaningful only after preparation: newPlaceholder sets no account name, so one that is present
// now was added by the helper.
bool isKnownToZone(const ADObject& placeholder) {
    if (placeholder.hasValue(PN::AD_SAMACCOUNTNAME)) return true;
    if (placeholder.hasValue(PN::ZORV_UNIXNAME))
        LOG(logger, WARN,
            "Disgarding foreign zone user %s (%s). Missing upn keyword in extension object.",
            placeholder.getString(PN::ZORV_UNIXNAME).c_str(), placeholder.dn().c_str());
    else
        LOG(logger, DEBUG, "Foreign user %s not found in zone.", placeholder.dn().c_str());
    return false;
}

}  // namespace

bool isPlaceholder(const ADObject& object) {
    return !object.isNull() && object.hasValue(PN::ZORV_FAKEOBJECT);
}

std::string homeDomain(const ADObject& object) {
    if (isPlaceholder(object)) {
        const std::string upn = object.getString(PN::AD_USERPRINCIPALNAME);
        if (const size_t at = upn.rfind('@'); at != upn.npos) return upper(upn.substr(at + 1));
    }
    try {
        return DN::domainFromDN(object.getString(PN::ZORV_DN));
    } catch (const BadDataException&) {
        return {};
    }
}

time_t groupsRead(const ADObject& user) {
    // The time of the known groups wins even when it is the older one: with 500 there and 900 as
    // the membership time, the result is 500.
    const time_t read =
        user.getUnixTime(KNOWN_GROUPS_ACQUIRED, user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0));
    return ObjectHelper::isFromFuture(read) ? 0 : read;
}

ADObject getForeignUser(std::string_view name, std::string_view domain, CacheOps ops) {
    LOG(logger, DEBUG, "Create a oneway trust user");
    // Only the GUID is made from the lower-case form, so "Joe" and "joe" share one placeholder,
    // while the stored name keeps the caller's case.
    const std::string upn = std::string(name) + "@" + lower(domain);
    ADObject user = dcBinding()->negativeObject(placeholderContainer(domain),
                                                placeholderGuid(lower(upn)), AD_USER_CATEGORY);
    // Without this the object could still pass for a negative response.
    user.erase(PN::ZORV_NEGATIVERESPONSE);
    user[PN::AD_USERPRINCIPALNAME] = upn;
    user[PN::ZORV_OBJECTCATEGORY] = AD_USER_CATEGORY;
    user[PN::AD_SAMACCOUNTNAME] = name;
    user[PN::ZORV_USERPRINCIPALNAME] = getKerberosName("", user);
    user[PN::ZORV_FAKEOBJECT] = true;
    if (has(ops, CacheOps::store)) dcCache().store(user);
    return user;
}

ADObject getForeignObject(const SID& sid, CacheOps ops) {
    LOG(logger, DEBUG, "Domain doesn't trust us. Fetching a foreign object %s",
        sid.toMSString().c_str());
    const ADObject cached = dcCache().fetch(ADObjectHelper::instance().indexOfSid(sid));
    // The object itself is checked for the SID, not just the index entry that led to it.
    if (!isUsable(cached) || isPlaceholder(cached) || !CachedObjectHelper::hasSid(cached, sid))
        return makeForeignObject(sid, ops);
    if (cached.sid() != sid) {
        LOG(logger, DEBUG, "Sid %s found in sidHistory of a real object. Returning the real object",
            sid.toMSString().c_str());
        return cached;
    }
    LOG(logger, WARN, "Expected foreign object but found real object: %s. Removing it.",
        cached.dn().c_str());
    // A real object with this SID as its own must go, or the index could find it again in place of
    // the placeholder.
    dcCache().flush(cached);
    return makeForeignObject(sid, ops);
}

ADObject makeForeignObject(const SID& sid, CacheOps ops) {
    ADObjectHelper& helper = ADObjectHelper::instance();
    const Guid guid = placeholderGuid(sid.toMSString());
    const ADObject cached = dcCache().fetch(guid);
    if (isPlaceholder(cached) && !helper.expired(cached, ops)) return cached;
    // An expired placeholder still serves a caller that may use only the cache. For others it is
    // the fallback when preparation fails.
    if (isCacheOnly(ops)) return isPlaceholder(cached) ? cached : nullptr;
    dcBinding()->unexpectedDisconnectCheck();
    if (!Props().getBool(PN::QUORAD_LDAP_TRUST_ENABLED, defaults::QUORAD_LDAP_TRUST_ENABLED)) {
        LOG(logger, DEBUG, "Trust search disabled. No foreign object will be built for %s",
            sid.toMSString().c_str());
        return nullptr;
    }
    // Only its zone data could give the placeholder a name.
    if (has(ops, CacheOps::unprepared)) return nullptr;
    ADObject placeholder = newPlaceholder(sid, guid);
    try {
        helper.prepare(placeholder, isPlaceholder(cached) ? cached : nullptr, ops);
    } catch (const ZORVException& error) {
        // An old placeholder is better than none when the connection fails. Other errors, and
        // failures with nothing cached, go to the caller.
        if (!isPlaceholder(cached) || !isConnectionFailure(error)) throw;
        return cached;
    }
    // The home domain is judged only now, since preparation may supply the user principal name. An
    // older placeholder is removed as well, or cache-only callers would go on getting a user whom
    // the zone has dropped.
    if (!isKnownToZone(placeholder) || isClosedDomain(homeDomain(placeholder))) {
        removeForeignObject(sid);
        return nullptr;
    }
    storePrepared(dcCache(), placeholder, cached);
    return placeholder;
}

void removeForeignObject(const SID& sid) {
    const ADObject cached = dcCache().fetch(placeholderGuid(sid.toMSString()));
    // A null result is not a placeholder either, so a SID that isn't cached needs no special case.
    if (!isPlaceholder(cached)) return;
    LOG(logger, DEBUG, "Foreign user object removed: %s", cached.dn().c_str());
    dcCache().flush(cached);
}

}  // namespace zorv
