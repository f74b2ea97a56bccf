// Finding objects by DN, SID, GUID and attribute.

#include "base/directory/find.h"

#include <algorithm>

#include "base/cache/no_cache_mode.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/deferred_failure.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/sid_domains.h"
#include "base/directory/wanted_attributes.h"
#include "base/domains/closed_domains.h"
#include "base/domains/domain_list.h"
#include "base/domains/domain_queries.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"
#include "base/locate/exclusions.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

BindingPtr bindingFor(const ADObject& object) { return getBinding(DN::domainFromDN(object.dn())); }

// Reads, from its own domain, an object that the global catalog has shown.
ADObject fetchFromOwnDomain(const ADObject& probe, const AttributeList& attributes, CacheOps ops) {
    try {
        return bindingFor(probe)->fetch(probe.guid().toDN(), attributes, ops);
    } catch (const ZORVException& error) {
        // The catalog also has the objects of closed domains.
        if (!isLDAPReferralError(error) && !isUnknownDomain(error)) throw;
        LOG(logger, DEBUG, "object %s in GC but not DC", probe.dn().c_str());
        return nullptr;
    }
}

ADObject fetchFromDomainOf(const SID& sid, const AttributeList& attributes, CacheOps ops) {
    const std::string domain = domainFromSID(sid);
    LOG_DIAG(logger, "SID: %s maps to domain %s", sid.toMSString().c_str(), domain.c_str());
    if (domain.empty() || isClosedDomain(domain) || isOutBoundTrust(std::string_view(domain), true))
        return nullptr;
    const BindingPtr binding = getBinding(domain);
    const ADObject found = binding->fetch(sid.toDN(), attributes, ops);
    if (!isPlaceholder(found) || isCacheOnly(ops) || !binding->checkConnection() ||
        !dcBinding()->isAvailable())
        return found;
    // The domain has begun to trust ours, so the real object can be read.
    const ADObject real = binding->fetch(sid.toDN(), attributes, CacheOps::store);
    removeForeignObject(sid);
    return real;
}

// Handles an expired negative entry or placeholder, which can't be read again by its GUID. Returns
// "not found". A negative entry stays until the sweep: when the next question finds that its domain
// is down, it is all that is known of the name.
ADObject retireMadeUpObject(const ADObject& cached) {
    if (!cached.isNegative() && cached.category() == AD_GROUP_CATEGORY) {
        LOG(logger, DEBUG, "Flushing fake group object ' %s' from cache.", cached.dn().c_str());
        dcCache().flush(cached);
    }
    return nullptr;
}

ADObject fetchAgain(const Guid& guid, const ADObject& cached, const AttributeList& attributes,
                    CacheOps ops) {
    try {
        const ADObject fresh = bindingFor(cached)->fetch(guid.toDN(), attributes, ops);
        if (fresh.isNull() || fresh.guid() == guid || cacheKey(fresh) == guid) return fresh;
        LOG(logger, DEBUG, "Find GUID %s: got %s", guid.toString().c_str(),
            fresh.guid().toString().c_str());
        return nullptr;
    } catch (const ZORVException& error) {
        if (isUnknownDomain(error)) {
            if (isClosedDomain(homeDomain(cached))) return nullptr;
            LOG(logger, DEBUG, "caught KRB5_REALM_UNKNOWN: return cached object");
            return cached;
        }
        if (!isLDAPReferralError(error)) throw;
        LOG(logger, DEBUG, "object %s not found due to replication delay or deletion",
            guid.toRealMSString().c_str());
        return nullptr;
    }
}

// Whether the object no longer has the name under which the global catalog, or its cached answer,
// has found it. Only ASCII names are compared, since other letters can't be case-folded here.
bool isOutdated(const ADObject& found, const AttributeQuery& query) {
    return !found.isNull() && query.attribute != PN::AD_SIDHISTORY && isPrintable(query.value) &&
           found.hasValue(query.attribute) &&
           std::ranges::all_of(found[query.attribute], [&](const std::string& value) {
               return isPrintable(value) && !equalNoCase(value, trim(query.value));
           });
}

// Whether the domain is known to be the only one of our forest.
bool isWholeForest(const std::string& domain) {
    const DomainListPtr domains = getDomainList();
    return domains->find(domain) && std::ranges::all_of(*domains, [&](const DomainInfo& entry) {
               return entry.foreign != (entry.name == domain);
           });
}

ADObject findInCatalog(VEDezurBinding& catalog, const AttributeQuery& query, CacheOps ops) {
    const ADObject probe = catalog.fetchByName(query.category, query.attribute, query.value,
                                               query.unixOnly, ops, getMinimalAttrs());
    if (probe.isNull()) return nullptr;
    const std::string domain = DN::domainFromDN(probe.dn());
    if (query.refuseBlocked == RefuseBlocked::yes && isDomainBlocked(domain))
        throw BaseException(std::string(query.value) + " from domain " + domain +
                                " is blocked by velmorix.conf dn=" + probe.dn(),
                            result::NAME_BLOCKED);
    const ADObject found = fetchFromOwnDomain(
        probe, *(query.attributes ? query.attributes : getAttributesForCategory(probe.category())),
        ops);
    return isOutdated(found, query) ? nullptr : found;
}

}  // namespace

ADObject find(std::string_view dn, const AttributeList& attributes, CacheOps ops) {
    LOG(logger, DEBUG, "Find DN: %s (%x)", std::string(dn).c_str(), bitsOf(ops));
    if (startsWith(dn, "<SID=", Case::ignored))
        return find(SID::fromExtendedDN(upper(dn)), attributes, ops);
    const bool hasGuid = dn.starts_with("<GUID=");
    if (hasGuid && dn.find(';') == dn.npos) return find(Guid::fromExtendedDN(dn), attributes, ops);
    try {
        const BindingPtr binding = getBinding(DN::domainFromDN(dn));
        // Only its plain DN tells a placeholder from an object of the directory.
        if (!hasGuid || DN::isFakeObjDN(dn))
            return binding->fetch(hasGuid ? DN::dnFromExtendedDN(dn) : dn, attributes, ops);
        return binding->fetch(Guid::fromExtendedDN(dn).toDN(), attributes, ops);
    } catch (const KerberosException& error) {
        if (!isUnknownDomain(error)) throw;
        return nullptr;
    } catch (const BadDataException&) {
        LOG(logger, WARN, "malformed DN %s passed to find", std::string(dn).c_str());
        throw;
    }
}

ADObject find(const SID& sid, const AttributeList& attributes, CacheOps ops) {
    const std::string text = sid.toMSString();
    LOG(logger, DEBUG, "Find SID: %s (%x)", text.c_str(), bitsOf(ops));
    // The agent makes up SIDs of revision 99.
    if (sid.empty() || text.starts_with("S-99")) return nullptr;
    // The cache may have the object even when the SID's domain can't be determined.
    if (!dcBinding()->isAvailable() && has(ops, CacheOps::read) && !NoCacheMode::isSet()) {
        const ADObject cached = dcBinding()->fetch(sid.toDN(), attributes, cacheOnlyOps);
        if (!cached.isNull() &&
            WantedAttributes(attributes, ExtendedDN::strip, ops).areCoveredBy(cached))
            return cached;
    }
    DeferredFailure failure;
    ADObject found = failure.attempt([&] { return fetchFromDomainOf(sid, attributes, ops); });
    if (isUsable(found)) return found;

    LOG_DIAG(logger, "searching for %s in sidHistory", text.c_str());
    found = failure.attempt([&] {
        return findbyAttr(dcBinding(), openCatalog(),
                          {.category = ANY_CATEGORY,
                           .attribute = PN::AD_SIDHISTORY,
                           .value = sid.toEscapedString(),
                           .attributes = std::make_shared<const AttributeList>(attributes)},
                          ops);
    });
    if (isUsable(found)) return found;

    found = failure.attempt([&]() -> ADObject {
        if (!isOutBoundTrust(sid, true)) return nullptr;
        LOG_DIAG(logger, "%s is from a one-way trust.  Creating fake object", text.c_str());
        return getForeignObject(sid, ops);
    });
    if (!isUsable(found)) failure.rethrow();
    return found;
}

ADObject find(const Guid& guid, const AttributeList& attributes, CacheOps ops) {
    LOG(logger, DEBUG, "Find GUID: %s (%x)", guid.toString().c_str(), bitsOf(ops));
    if (guid.isNull()) return nullptr;
    const ADObject cached = has(ops, CacheOps::read) ? dcCache().fetch(guid) : nullptr;
    const WantedAttributes wanted(attributes, ExtendedDN::strip, ops);
    if (isCacheOnly(ops)) return wanted.adapt(cached);
    // The binding believes a cached "not found" only when its own domain has said so.
    if (cached.isNull() || cached.category() == NOT_FOUND_CATEGORY)
        return findSpecialDN(guid.toDN(), attributes, ops);

    const bool isMadeUp = cached.isNegative() || isPlaceholder(cached);
    const bool hasAttributes =
        isMadeUp || !CachedObjectHelper::isIndexableDn(cached.dn()) || wanted.areIn(cached);
    if (hasAttributes && !ADObjectHelper::instance().expired(cached, ops))
        return wanted.adapt(cached);
    return isMadeUp ? retireMadeUpObject(cached) : fetchAgain(guid, cached, attributes, ops);
}

ADObject findInOwnForest(const Guid& guid, const AttributeList& attributes, CacheOps ops) {
    const ADObject cached = dcCache().fetch(guid);
    const bool isForeign = isUsable(cached) && DN::isDN(cached.dn()) &&
                           isOutsideOurForest(DN::domainFromDN(cached.dn()));
    return isForeign ? findSpecialDN(guid.toDN(), attributes, ops) : find(guid, attributes, ops);
}

ADObject findSpecialDN(std::string_view dn, const AttributeList& attributes, CacheOps ops) {
    DeferredFailure failure;
    try {
        return dcBinding()->fetch(dn, attributes, ops);
    } catch (const LDAPException& error) {
        if (!isLDAPReferralError(error)) failure.keepCurrent();
    }
    const ADObject probe = failure.attempt([&]() -> ADObject {
        const BindingPtr catalog = openCatalog();
        return catalog ? catalog->fetch(dn, *getMinimalAttrs(), ops) : nullptr;
    });
    if (!probe.isNull()) return fetchFromOwnDomain(probe, attributes, ops);
    failure.rethrow();
    LOG(logger, DEBUG, "Unexpected missing or deleted object %s", std::string(dn).c_str());
    return nullptr;
}

ADObject findbyAttr(const BindingPtr& dc, const BindingPtr& gc, const AttributeQuery& query,
                    CacheOps ops) {
    DeferredFailure failure;
    ADObject found = nullptr;
    if (dc)
        found = failure.attempt([&] {
            return dc->fetchByName(query.category, query.attribute, query.value, query.unixOnly,
                                   ops, query.attributes);
        });
    // In a forest of one domain the global catalog adds nothing, so its failure is ignored.
    DeferredFailure ignored;
    DeferredFailure& catalogFailure = dc && isWholeForest(dc->getDomain()) ? ignored : failure;
    if (found.isNull() && gc)
        found = catalogFailure.attempt([&] { return findInCatalog(*gc, query, ops); });
    if (found.isNull()) failure.rethrow();
    LOG(logger, DEBUG, "findByAttr: %s:%s category:%s attr=%s",
        found.isNull() ? "Not Found" : "Found", std::string(query.value).c_str(),
        std::string(query.category).c_str(), std::string(query.attribute).c_str());
    return found;
}

ADObject findByName(std::string_view category, std::string_view dn, UnixOnly unixOnly,
                    CacheOps ops) {
    const ADObject found = find(dn, *getAttributesForCategory(category), ops);
    if (!isUsable(found)) return nullptr;
    if (unixOnly == UnixOnly::yes && !found.hasValue(PN::ZORV_UNIXNAME)) {
        LOG(logger, DEBUG, "findByName: Not a Unix user: %s", std::string(dn).c_str());
        return nullptr;
    }
    const std::string actual = found.category();
    const bool isPrincipal = actual == AD_USER_CATEGORY || actual == AD_COMPUTER_CATEGORY;
    if (actual == category || category == ANY_CATEGORY ||
        (category == AD_PRINCIPAL_CATEGORY && isPrincipal))
        return found;
    LOG(logger, DEBUG, "findByName: Category unmatch: %s Expected:%s Got:%s",
        std::string(dn).c_str(), std::string(category).c_str(), actual.c_str());
    return nullptr;
}

}  // namespace zorv
