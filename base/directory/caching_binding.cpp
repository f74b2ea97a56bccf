// VEDezurBinding: its connection, the objects that it makes up, and its changes to the directory.

#include "base/directory/caching_binding.h"

#include <krb5.h>

#include <algorithm>

#include "base/cache/marker_object_helper.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/paging_slots.h"
#include "base/directory/slots.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.cache");

constexpr int DEFAULT_PAGING_CONNECTIONS = 5;

int configuredPagingConnections() {
    const std::string text = Props().getProperty(PN::QUORAD_PAGED_SEARCH_MAX_CONN);
    if (text.empty()) return DEFAULT_PAGING_CONNECTIONS;
    return std::max(parseNumber<int>(text).value_or(1), 1);
}

CachedObjectHelper& helperFor(const ADTarget& target) {
    if (target.globalCatalog) return GCObjectHelper::instance();
    return ADObjectHelper::instance();
}

// Whether the controller is writable. A read-only controller's refusal of a change is no reason for
// a warning.
bool isExpectedToWrite(const ADBinding& binding) {
    try {
        return binding.isWritable();
    } catch (const ZORVException& error) {
        LOG(logger, INFO, "Unable to get DCInfo for server %s: %s", binding.getServer().c_str(),
            error.what());
        return true;
    }
}

}  // namespace

VEDezurBinding::VEDezurBinding(const ADTarget& target, const std::string& ccacheName,
                               KerberosContextPtr context)
    : ADHealingBinding(target, ccacheName, std::move(context)),
      m_helper(helperFor(target)),
      m_cache(target.globalCatalog ? gcCache() : dcCache()),
      m_pagingSlots(std::make_shared<PagingSlots>(configuredPagingConnections())) {}

void VEDezurBinding::beforeConnect() {
    try {
        // In disconnected mode `postStart` could not read anything, so `afterReconnect` runs it.
        if (isAvailable()) postStartSlot()();
        getInitCreds({.checkStale = true, .allowPasswordReset = true});
    } catch (ZORVException& error) {
        LOG(logger, DEBUG, "postStart/getInitCreds threw: %s", error.what());
        // The host's own ticket comes from the joined domain, whichever domain is to be connected.
        error.setDomain(joinedDomainName());
        throw;
    }
    // At the first start the forest's name is learned after the binding was made.
    const JoinedDomainPtr joined = joinedDomain();
    if (getFlags() && joined && !joined->forest.empty() && joined->forest != getDomain())
        setDomain(joined->forest);
}

void VEDezurBinding::afterReconnect() {
    try {
        postStartSlot()();
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "postStart/getInitCreds threw: %s", error.what());
        // The next reconnect tries the start-up stage again.
        if (!getFlags()) unexpectedDisconnect(error.what());
        throw;
    }
}

void VEDezurBinding::connectFailed(const std::exception& error) {
    // ADBinding gives the Kerberos error KRB5KRB_AP_ERR_BAD_INTEGRITY as an invalid user.
    const auto* failure = dynamic_cast<const KELException*>(&error);
    if (!failure ||
        (failure->rc() != KRB5KRB_AP_ERR_BAD_INTEGRITY && failure->rc() != result::INVALID_USER))
        return;
    LOG(logger, DEBUG,
        "Failed to acquire ldap service ticket using TGT, could be KRBTGT password changed. Set "
        "force to reacquire TGT in background.");
    setReacquireTGT();
}

std::string VEDezurBinding::suffix() const {
    return getFlags() ? "DC=$" : DN::dnFromDomain(getDomain());
}

ADObject VEDezurBinding::negativeObject(std::string_view dn, const Guid& guid,
                                        std::string_view category) const {
    const std::string kind = "CN=" + std::string(category) + ",";
    const ADObject object(DN::isDN(dn) ? DN::dnFromExtendedDN(dn)
                                       : PN::NEGATIVE_RESPONSE_DN + ("," + kind) + suffix());
    object.setGuid(guid.isNull() ? Guid::generate() : guid);
    LOG(logger, TRACE, "creating fake object dn=%s", object.dn().c_str());
    object[PN::ZORV_NEGATIVERESPONSE] = true;
    object[PN::ZORV_SERVER] = getServer();
    object[PN::AD_OBJECTCATEGORY] =
        kind + "CN=Schema,CN=Configuration," + DN::domainFromDN(object.dn());
    object[PN::ZORV_ATTRHASH] = getAttrListId(*getAttributesForCategory(category));
    return object;
}

ADObject VEDezurBinding::storeNegative(std::string_view category, std::string_view attribute,
                                       std::string_view value) {
    const auto describe = [&] {
        return VS("%s %s=\"%s\" (GC=%d)", std::string(category).c_str(),
                  std::string(attribute).c_str(), std::string(value).c_str(), getFlags());
    };
    if (!zorv::isConnected()) {
        LOG(logger, DEBUG, "Skipping negative object because system is in disconnected mode %s",
            describe().c_str());
        return nullptr;
    }
    LOG(logger, DEBUG, "making negative response for %s", describe().c_str());
    // With a key of its own for each name, a new entry replaces the expired one.
    std::string name = suffix();
    for (const std::string_view part : {category, attribute, value}) name.append("\n").append(part);
    const ADObject negative = negativeObject({}, Guid::generateByName({}, name), category);
    if (!attribute.empty() && !value.empty()) negative[attribute] = value;
    m_cache.store(negative);
    return negative;
}

ADObject VEDezurBinding::markerObject(const Guid& guid, std::string_view name,
                                      std::string_view key) const {
    const Guid own = guid.isNull() ? MarkerObjectHelper::instance().getMarkerGuid(
                                         key, MarkerObjectHelper::Create::yes)
                                   : guid;
    const ADObject marker =
        negativeObject("CN=" + std::string(name) + "," + PN::MARKER_DN + "," + suffix(), own,
                       ZORV_MARKER_CATEGORY);
    marker.erase(PN::ZORV_NEGATIVERESPONSE);
    marker[PN::ZORV_ZORVLDAPFILTER] = key;
    LOG(logger, TRACE, "New marker object for %s", std::string(key).c_str());
    return marker;
}

ADObject VEDezurBinding::findMarker(std::string_view key) {
    const ADObject marker = m_cache.fetch(
        MarkerObjectHelper::instance().getMarkerGuid(key, MarkerObjectHelper::Create::no));
    return !marker.isNull() && marker.getString(PN::ZORV_ZORVLDAPFILTER) == key ? marker : nullptr;
}

void VEDezurBinding::storeMarker(std::string_view key, const GuidList& members, unsigned listId) {
    const ADObject marker = markerObject({}, PN::SEARCH_MARK, key);
    ADAttribute& list = marker[PN::ZORV_SEARCHGUIDLIST];
    for (const Guid& member : members) list.addVal(member.toString());
    if (members.empty()) marker[PN::ZORV_NEGATIVERESPONSE] = true;
    marker[PN::ZORV_ATTRHASH] = listId;
    m_cache.store(marker);
}

template <class Change>
void VEDezurBinding::logFailureOf(const char* name, const Change& change) {
    try {
        change();
    } catch (const ZORVException& error) {
        if (isConnectionFailure(error)) throw;
        if (isExpectedToWrite(*held()))
            LOG(logger, WARN, "LDAP %s: threw unexpected exception: %s", name, error.what());
        else
            LOG(logger, INFO, "LDAP %s: threw unexpected exception: %s", name, error.what());
        throw;
    }
}

void VEDezurBinding::forget(const ADObject& object) {
    m_cache.flushGuid(cacheKey(object));
    m_cache.flush(cachedCopy(object.dn()));
}

void VEDezurBinding::add(const ADObject& object) {
    logFailureOf("add", [&] { ADHealingBinding::add(object); });
    m_cache.flush(cachedCopy(object.dn()));
}

void VEDezurBinding::rename(const ADObject& object, const std::string& newName) {
    logFailureOf("rename", [&] { ADHealingBinding::rename(object, newName); });
    forget(object);
    m_cache.flush(cachedCopy(dnAfterRename(object, newName)));
}

void VEDezurBinding::update(const ADObject& object, Modification modification) {
    logFailureOf("update", [&] { ADHealingBinding::update(object, modification); });
    const ADObject cached =
        object.guid().isNull() ? cachedCopy(object.dn()) : m_cache.fetch(cacheKey(object));
    if (!cached.isNull()) expire(cached);
}

void VEDezurBinding::remove(const ADObject& object, TreeDelete treeDelete) {
    logFailureOf("remove", [&] { ADHealingBinding::remove(object, treeDelete); });
    forget(object);
}

void VEDezurBinding::move(const ADObject& object, const std::string& newParent) {
    logFailureOf("move", [&] { ADHealingBinding::move(object, newParent); });
    forget(object);
    m_cache.flush(cachedCopy(dnAfterMove(object, newParent)));
}

}  // namespace zorv
