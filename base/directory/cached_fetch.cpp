// How VEDezurBinding reads one object.

#include <ldap.h>

#include <algorithm>

#include "base/cache/cached_object_helper.h"
#include "base/cache/no_cache_mode.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caching_binding.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/wanted_attributes.h"
#include "base/domains/domain_queries.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.cache");

bool isGuidForm(std::string_view dn) { return dn.starts_with("<GUID="); }
bool isSidForm(std::string_view dn) { return startsWith(dn, "<SID=", Case::ignored); }

// Parses "<SID=...>". Returns the empty SID when the text is malformed.
SID sidOf(std::string_view dn) { return SID(upper(dn)); }

bool isInDomain(const ADObject& object, const std::string& domain) {
    return DN::isDN(object.dn()) && DN::domainFromDN(object.dn()) == domain;
}

}  // namespace

bool isCacheOnly(CacheOps ops) {
    return has(ops, CacheOps::read | CacheOps::cacheOnly) && !NoCacheMode::isSet();
}

ADObject VEDezurBinding::cachedCopy(std::string_view dn) {
    const ADObject cached = m_cache.fetch(m_helper.indexOf(dn));
    if (cached.isNull()) return nullptr;
    if (!isGuidForm(dn) && !isSidForm(dn))
        return equalNoCase(cached.getString(PN::ZORV_DN), dn) ? cached : nullptr;
    // All domains share one cache, and an object that one domain doesn't have may be in another.
    if (cached.isNegative() && !getFlags() && !isInDomain(cached, getDomain())) return nullptr;
    return isGuidForm(dn) || CachedObjectHelper::hasSid(cached, sidOf(dn)) ? cached : nullptr;
}

void VEDezurBinding::storeNotFound(std::string_view dn, const ADObject& cached, unsigned listId) {
    const bool isOfOtherDomain =
        isUsable(cached) && !getFlags() && !isInDomain(cached, getDomain());
    if (isOfOtherDomain) return;
    if (isUsable(cached) && isGuidForm(dn))
        m_cache.flush(cached);
    else if (isUsable(cached))
        readAgain(cached);
    Guid guid = isGuidForm(dn) ? m_helper.indexOf(dn) : Guid();
    if (guid.isNull() && !cached.isNull() && cached.isNegative()) guid = cached.guid();
    const ADObject negative = negativeObject(isExtendedDN(dn) ? "" : dn, guid, NOT_FOUND_CATEGORY);
    if (const SID sid = isSidForm(dn) ? sidOf(dn) : SID(); !sid.empty())
        negative.setSID(sid.toMSString());
    negative[PN::ZORV_ATTRHASH] = listId;
    m_cache.store(negative);
}

// One call of `fetch`.
class VEDezurBinding::Fetch final {
public:
    Fetch(VEDezurBinding& binding, std::string_view dn, const WantedAttributes& wanted,
          std::string_view filter, CacheOps ops)
        : m_binding(binding), m_dn(dn), m_wanted(wanted), m_filter(filter), m_ops(ops) {}

    ADObject run() {
        LOG(logger, DEBUG, "fetch %s attrs = %x (cacheOps=%x, GC=%d)", std::string(m_dn).c_str(),
            m_wanted.listId(), bitsOf(m_ops), m_binding.getFlags());
        const bool isFake = DN::isFakeObjDN(m_dn);
        if (m_filter != ANY_OBJECT || !(isFake || has(m_ops, CacheOps::read))) return ask();
        m_cached = m_binding.cachedCopy(m_dn);
        if (isOfOtherForest(m_cached)) m_cached = nullptr;
        if (isFake || isCacheOnly(m_ops)) return cachedAnswer();
        if (m_cached.isNull()) return ask();
        if (isPlaceholder(m_cached)) return m_cached;
        if (m_wanted.areIn(m_cached) && !m_binding.m_helper.expired(m_cached, m_ops))
            return cachedAnswer();
        return askOrFallBack();
    }

private:
    // Whether the cache has an object of another forest under a GUID that was asked for in ours.
    // The administrators there can choose the GUIDs of new objects.
    bool isOfOtherForest(const ADObject& cached) const {
        return isGuidForm(m_dn) && isUsable(cached) && !isPlaceholder(cached) &&
               !isInDomain(cached, m_binding.getDomain()) &&
               isForeignDomain(m_binding.getDomain()) == Foreign::no &&
               isOutsideOurForest(DN::domainFromDN(cached.dn()));
    }

    ADObject cachedAnswer() const {
        return isUsable(m_cached) ? m_wanted.adapt(m_cached) : nullptr;
    }

    ADObject askOrFallBack() {
        try {
            return ask();
        } catch (const ZORVException& error) {
            if (!mayFallBack(error)) throw;
            completeUser(m_cached, m_ops);
            renewShell(m_cached, m_ops);
            return cachedAnswer();
        }
    }

    bool mayFallBack(const ZORVException& error) const {
        if (!isConnectionFailure(error)) {
            LOG(logger, DEBUG, "LDAP fetch %s threw unexpected exception: %s",
                std::string(m_dn).c_str(), error.what());
            if (m_isContradicted || isLDAPReferralError(error) || isBlockedName(error))
                return false;
        }
        return m_wanted.areCoveredBy(m_cached);
    }

    ADObject ask() {
        ADObject fresh = nullptr;
        if (mayRevalidate() && isUnchanged(fresh)) return renewCachedCopy();
        if (fresh.isNull()) fresh = readWhole();
        m_isContradicted = true;
        if (m_binding.isForged(fresh, m_wanted)) return notFound();
        if (fresh.isNull()) return nullptr;
        const bool hasLostSid = isFormerSid() && !CachedObjectHelper::hasSid(fresh, sidOf(m_dn));
        fresh = accept(fresh);
        return hasLostSid ? nullptr : fresh;
    }

    // Update sequence numbers are each controller's own.
    bool isFromCurrentServer() const {
        return m_cached.getString(PN::ZORV_SERVER) == m_binding.getServer();
    }

    // A lockout ends, and a password policy changes, without a change of the account's uSNChanged.
    bool hasComputedState() const {
        return m_cached.hasValue(PN::AD_MSDS_USER_ACCOUNT_CONTROL_COMPUTED);
    }

    bool mayRevalidate() const {
        return has(m_ops, CacheOps::revalidate) && isUsable(m_cached) && isFromCurrentServer() &&
               !hasComputedState() && !ObjectHelper::mustRefresh(m_cached) &&
               m_cached.hasValue(PN::AD_USNCHANGED) && m_wanted.areIn(m_cached);
    }

    // Whether the object still has the cached DN and uSNChanged. The DN is tested because an object
    // keeps its uSNChanged when its container is renamed. If the object is there but has changed,
    // it is written to `changed`.
    bool isUnchanged(ADObject& changed) {
        try {
            const ADObject found = read(
                m_cached.dn(), VS("(!(uSNChanged=%ld))", m_cached[PN::AD_USNCHANGED].toInt64()));
            if (found.isNull()) return isFromCurrentServer();
            if (found.guid() == m_cached.guid()) changed = found;
        } catch (const LDAPNoSuchObjectException&) {
        }
        return false;
    }

    ADObject renewCachedCopy() {
        LOG(logger, DEBUG, "usn unchanged, update %s", m_cached.dn().c_str());
        ADObject copy = m_cached.clone();
        copy.erase(PN::ZORV_OBJREFRESHEDFROMAD);
        copy.setAcquired(wallSeconds());
        if (m_binding.prepareOrKeep(copy, m_cached, m_wanted, m_ops) && has(m_ops, CacheOps::store))
            storePrepared(m_binding.m_cache, copy, m_cached);
        return m_wanted.adapt(copy);
    }

    // Whether the cached copy was found by a SID in its "sIDHistory".
    bool isFormerSid() const {
        return isUsable(m_cached) && isSidForm(m_dn) && m_cached.sid() != sidOf(m_dn);
    }

    // The directory knows neither an alternate key nor a former SID as an object's name.
    std::string lookupName() const {
        const bool isOtherName =
            isFormerSid() || (isUsable(m_cached) && m_cached.hasValue(PN::ZORV_ALTKEY));
        return isOtherName ? m_cached.guid().toDN() : std::string(m_dn);
    }

    ADObject read(const std::string& dn, std::string_view filter) {
        return m_binding.ADHealingBinding::fetch(
            {dn, m_wanted.names(), std::string(filter), m_wanted.extendedDNs()});
    }

    ADObject readWhole() {
        try {
            const ADObject found = read(lookupName(), m_filter);
            // Without a filter, an empty answer means that the object may no longer be read.
            if (!found.isNull() || m_filter != ANY_OBJECT) return found;
        } catch (const LDAPNoSuchObjectException&) {
        }
        return notFound();
    }

    ADObject notFound() {
        if (has(m_ops, CacheOps::read | CacheOps::store))
            m_binding.storeNotFound(m_dn, m_binding.cachedCopy(m_dn), m_wanted.listId());
        return nullptr;
    }

    // Completes the cached copy of an account or group that has changed, after a read of few
    // attributes.
    void renewWholeCopy(const ADObject& previous) {
        if (has(m_ops, CacheOps::unprepared) || cacheKey(previous) != previous.guid()) return;
        m_binding.fetch(previous.guid().toDN(), *getAttributesForCategory(previous.category()),
                        without(m_ops, CacheOps::read));
    }

    // Removes the object that used to be under the name that now leads to `fresh`.
    void dropFormer(const ADObject& fresh) {
        if (m_cached.isNull() || cacheKey(m_cached) == cacheKey(fresh)) return;
        if (m_cached.guid() == fresh.guid())
            m_binding.m_cache.flush(m_cached);
        else
            m_binding.readAgain(m_cached);
    }

    ADObject accept(ADObject fresh) {
        const bool stores = has(m_ops, CacheOps::store);
        // The copy of a further identity has the same GUID, but another key.
        const bool isSameObject = !m_cached.isNull() && cacheKey(m_cached) == fresh.guid();
        // The copy that is about to be overwritten may hold local attributes, which must be carried
        // over.
        const ADObject previous = isSameObject ? m_cached.clone()
                                  : stores     ? m_binding.m_cache.fetch(fresh.guid())
                                               : nullptr;
        if (!m_binding.admit(fresh, previous, m_wanted, m_ops)) return fresh;
        // Further identities are made from the account's own copy, and this one is dropped now.
        if (!isSameObject && !m_cached.isNull() && m_cached.guid() == fresh.guid())
            m_binding.m_helper.preserveLocalAttrs(fresh, m_cached, m_ops);
        if (stores && m_binding.storeUnlessPartial(fresh, previous, m_wanted))
            dropFormer(fresh);
        else if (stores)
            renewWholeCopy(previous);
        fresh[PN::ZORV_OBJREFRESHEDFROMAD] = true;
        return fresh;
    }

    VEDezurBinding& m_binding;
    const std::string_view m_dn;
    const WantedAttributes& m_wanted;
    const std::string_view m_filter;
    const CacheOps m_ops;
    ADObject m_cached = nullptr;
    // Whether the directory has given another answer than the cached copy.
    bool m_isContradicted = false;
};

ADObject VEDezurBinding::fetch(const FetchRequest& request) { return fetch(request, defaultOps); }

ADObject VEDezurBinding::fetch(const FetchRequest& request, CacheOps ops) {
    const WantedAttributes wanted(request.attributes, request.extendedDNs, ops);
    return Fetch(*this, request.dn, wanted, request.filter, ops).run();
}

ADObject VEDezurBinding::fetch(std::string_view dn, const AttributeList& attributes, CacheOps ops,
                               ExtendedDN extendedDNs) {
    const WantedAttributes wanted(attributes, extendedDNs, ops);
    return Fetch(*this, dn, wanted, ANY_OBJECT, ops).run();
}

// Replaces `object` by the current copy if it has expired. Returns whether its values of the
// attribute `name` are still up to date.
bool VEDezurBinding::renewForValues(ADObject& object, const std::string& name, CacheOps ops) {
    if (!m_helper.expired(object, ops)) return true;
    const ADObject current =
        fetch(object.guid().toDN(), *m_helper.getAttributeList(object.category()), defaultOps);
    if (current.isNull())
        throw LDAPNoSuchObjectException("object has been deleted", LDAP_NO_SUCH_OBJECT);
    const bool isUnchanged = !object.adUsnChanged(current);
    current[name] = object[name];
    current[name].setClean();
    object = current;
    return isUnchanged;
}

void VEDezurBinding::readAttributeValues(const ADObject& object, const std::string& name,
                                         ExtendedDN extendedDNs, CacheOps ops) {
    LOG(logger, DEBUG, "LDAP getAttributeValues %s (%s)", object.dn().c_str(), name.c_str());
    const ADObject values = object.copy({});
    try {
        ADHealingBinding::getAttributeValues(values, name, extendedDNs);
    } catch (const LDAPNoSuchObjectException&) {
        m_cache.flushGuid(cacheKey(object));
        throw;
    }
    ADAttribute& attribute = object[name];
    attribute = values[name];
    attribute.setClean();
    const std::vector<std::string> changed = markAsWhole(object, name);
    if (has(ops, CacheOps::store))
        m_cache.storeUpdateAttrs(object, changed, ZorvCache::Indexes::keep);
    LOG(logger, DEBUG, "Fetched %zu %s(s) of %s.", attribute.size(), name.c_str(),
        object.dn().c_str());
}

void VEDezurBinding::getAttributeValues(ADObject& object, const std::string& name,
                                        ExtendedDN extendedDNs, CacheOps ops) {
    if (isCacheOnly(ops)) return;
    const bool hasValues =
        has(ops, CacheOps::read) && object.hasValue(name) && !object[name].truncated();
    const bool areCurrent = hasValues && renewForValues(object, name, ops);
    if (hasValues && extendedDNs == ExtendedDN::strip) stripExtendedDNs(object[name]);
    const bool lacksExtension = hasValues && extendedDNs == ExtendedDN::keep &&
                                !isExtendedDN(object.getString(name)) &&
                                DN::isDN(object.getString(name));
    if (areCurrent && !lacksExtension) {
        LOG(logger, DEBUG, "getAttributes %s (%s) returned from cache", object.dn().c_str(),
            name.c_str());
        return;
    }
    try {
        readAttributeValues(object, name, extendedDNs, ops);
    } catch (const LDAPNoSuchObjectException&) {
        throw;
    } catch (const ZORVException& error) {
        if (!isConnectionFailure(error)) {
            LOG(logger, WARN, "getAttributeValues %s (%s) unexpected error: %s",
                object.dn().c_str(), name.c_str(), error.what());
            throw;
        }
        if (hasValues && !lacksExtension) return;
        LOG(logger, WARN, "getAttributeValues %s (%s) LDAP unavailable", object.dn().c_str(),
            name.c_str());
        throw;
    }
}

}  // namespace zorv
