// How VEDezurBinding searches.

#include <algorithm>
#include <unordered_map>

#include "base/cache/cached_object_helper.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caching_binding.h"
#include "base/directory/find.h"
#include "base/directory/wanted_attributes.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/ldap/names.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.cache");

// Searches with longer filters are not remembered, which keeps the index small.
constexpr size_t LONGEST_REMEMBERED_FILTER = 399;

GuidList keysOf(const ADObjectList& objects) {
    GuidList keys;
    for (const ADObject& object : objects) keys.push_back(cacheKey(object));
    return keys;
}

bool contains(const ADObjectList& objects, const Guid& guid) {
    return std::ranges::any_of(objects,
                               [&](const ADObject& object) { return object.guid() == guid; });
}

bool isOfDomain(const ADObject& object, const std::string& domain) {
    return DN::domainFromDN(object.dn()) == domain;
}

bool isUnixObject(const ADObject& object) {
    return isUsable(object) && object.hasValue(PN::ZORV_UNIXNAME);
}

// Leaves out the computers when a person has the name too. Whoever may create a computer account
// chooses its display name, and would otherwise hide the person.
void preferPersons(ADObjectList& objects) {
    const auto isPerson = [](const ADObject& each) { return each.category() == AD_USER_CATEGORY; };
    if (objects.size() > 1 && std::ranges::any_of(objects, isPerson))
        std::erase_if(objects, std::not_fn(isPerson));
}

ADObject onlyObjectOf(const ADObjectList& objects, std::string_view name) {
    if (objects.size() > 1)
        LOG(logger, WARN, "Found multiple entries for %s, returning none",
            std::string(name).c_str());
    return objects.size() == 1 ? objects.front() : nullptr;
}

ADObject onlyUnixObjectOf(ADObjectList objects, std::string_view name) {
    std::erase_if(objects, std::not_fn(isUnixObject));
    if (objects.empty())
        LOG(logger, DEBUG, "Skipping %s since the object is not enabled in the current zone",
            std::string(name).c_str());
    if (objects.size() > 1)
        LOG(logger, WARN,
            "Found multiple entries for %s enabled in the zone (%s and %s), returning none",
            std::string(name).c_str(), objects[1].dn().c_str(), objects[0].dn().c_str());
    return objects.size() == 1 ? objects.front() : nullptr;
}

}  // namespace

// One call of `search`.
class VEDezurBinding::Search final {
public:
    Search(VEDezurBinding& binding, const SearchRequest& request, CacheOps ops)
        : m_binding(binding),
          m_request(request),
          m_wanted(request.attributes, request.extendedDNs, ops),
          m_ops(ops) {
        if (request.filter.size() <= LONGEST_REMEMBERED_FILTER && !has(ops, CacheOps::noMarker))
            m_key = binding.makeSearchKey(request);
    }

    ADObjectList run() {
        LOG(logger, DEBUG, "ADCB::search base %s, filter %s, attrs %x (cacheOps=%x, GC=%d)",
            m_request.base.c_str(), m_request.filter.c_str(), m_wanted.listId(), bitsOf(m_ops),
            m_binding.getFlags());
        if (has(m_ops, CacheOps::read) && !m_key.empty()) readMarker();
        if (isCacheOnly(m_ops) || (isRemembered() && !m_binding.m_helper.expired(m_marker, m_ops) &&
                                   !hasMemberPastItsTime()))
            return cachedAnswer();
        try {
            return ask();
        } catch (const ZORVException& error) {
            if (!mayFallBack(error)) throw;
            return cachedAnswer();
        }
    }

private:
    void readMarker() {
        m_marker = m_binding.findMarker(m_key);
        if (m_marker.isNull()) return;
        const std::vector<std::string>& listed = m_marker[PN::ZORV_SEARCHGUIDLIST].getValues();
        m_members = m_binding.m_cache.fetchList(listed);
        // A negative entry from another domain doesn't mean that the member is gone.
        std::erase_if(m_members, [&](const ADObject& member) {
            return member.isNegative() && m_binding.cachedCopy(member.guid().toDN()).isNull();
        });
        m_isComplete = m_members.size() == listed.size();
        if (!m_isComplete)
            LOG(logger, DEBUG,
                "Search result object(s) flushed: %zu != %zu. expiring search marker",
                m_members.size(), listed.size());
        // The directory has meanwhile answered "not found" for these members.
        std::erase_if(m_members, [](const ADObject& member) { return member.isNegative(); });
    }

    // Whether the cache has the whole answer. A member may have been read with other attributes
    // than the search asks for, if it has those too.
    bool isRemembered() const {
        return m_isComplete && std::ranges::all_of(m_members, [&](const ADObject& member) {
                   return m_wanted.areCoveredBy(member);
               });
    }

    // A member with an expiry time of its own, such as a user whose role ends, can expire before
    // the marker does.
    bool hasMemberPastItsTime() const {
        return std::ranges::any_of(m_members, [&](const ADObject& member) {
            return member.hasValue(PN::ZORV_OBJECTEXPIRETIME) &&
                   m_binding.m_helper.expired(member, m_ops);
        });
    }

    ADObjectList cachedAnswer() {
        LOG(logger, TRACE, "ADCB::search: returning cached list");
        for (const ADObject& member : m_members) m_wanted.adapt(member);
        return std::move(m_members);
    }

    bool mayFallBack(const ZORVException& error) {
        if (isLDAPReferralError(error)) {
            LOG(logger, DEBUG, "Referral exception searching %s for %s:%s!",
                m_binding.getDomain().c_str(), m_request.base.c_str(), m_request.filter.c_str());
            return false;
        }
        if (!isConnectionFailure(error)) {
            LOG(logger, DEBUG, "LDAP search %s:%s threw unexpected exception: %s",
                m_request.base.c_str(), m_request.filter.c_str(), error.what());
            if (m_isAnswered) return false;
        }
        return isRemembered();
    }

    ADObjectList read() {
        SearchRequest request = m_request;
        request.attributes = m_wanted.names();
        try {
            ADObjectList found = m_binding.ADHealingBinding::search(request);
            std::erase_if(found,
                          [&](const ADObject& each) { return m_binding.isForged(each, m_wanted); });
            return found;
        } catch (const LDAPNoSuchObjectException&) {
            // The base is gone, and the remembered answer with it.
            m_isComplete = false;
            if (has(m_ops, CacheOps::store)) m_binding.m_cache.flush(m_marker);
            throw;
        }
    }

    ADObjectList ask() {
        ADObjectList found = read();
        m_isAnswered = true;
        LOG(logger, DEBUG, "ADCB::search: refresh list returns %zu objects", found.size());
        // The earlier members that the new answer has not shown yet, by their own GUIDs.
        std::unordered_map<Guid, ADObject> earlier;
        for (const ADObject& member : m_members) earlier.emplace(member.guid(), member);
        const bool stores = has(m_ops, CacheOps::store);
        bool areAllPrepared = true;
        for (ADObject& object : found) {
            const auto known = earlier.extract(object.guid());
            const ADObject previous =
                m_binding.m_cache.fetch(known ? cacheKey(known.mapped()) : object.guid());
            if (!m_binding.admit(object, previous, m_wanted, m_ops))
                areAllPrepared = false;
            else if (stores)
                m_binding.storeUnlessPartial(object, previous, m_wanted);
        }
        if (!stores) return found;
        if (!m_key.empty() && areAllPrepared)
            m_binding.storeMarker(m_key, keysOf(found), m_wanted.listId());
        // Members that the new answer lacks were changed, moved or deleted, unless the size limit
        // has cut them off.
        if (m_request.sizeLimit <= 0 || std::ssize(found) < m_request.sizeLimit)
            for (const auto& [guid, member] : earlier) readAgainUnlessNewer(member);
        return found;
    }

    // A copy that is newer than the old answer may already show the change.
    void readAgainUnlessNewer(const ADObject& member) {
        if (member.getAcquired() <= m_marker.getAcquired()) m_binding.readAgain(member);
    }

    VEDezurBinding& m_binding;
    const SearchRequest& m_request;
    const WantedAttributes m_wanted;
    const CacheOps m_ops;
    // Empty when the search is not remembered.
    std::string m_key;
    ADObject m_marker = nullptr;
    // The marker's objects that are in the cache, and whether these are all of them.
    ADObjectList m_members;
    bool m_isComplete = false;
    // Whether the directory has given a new answer.
    bool m_isAnswered = false;
};

std::string VEDezurBinding::makeSearchKey(const SearchRequest& request) const {
    const char* scope = request.scope == Scope::base       ? "B"
                        : request.scope == Scope::oneLevel ? "1"
                                                           : "S";
    return (getFlags() ? GLOBAL_CATALOG : getDomain()) + ":" + request.base + ":" + request.filter +
           ":" + scope + ":" + std::to_string(request.sizeLimit);
}

ADObjectList VEDezurBinding::search(const SearchRequest& request) {
    return search(request, defaultOps);
}

ADObjectList VEDezurBinding::search(const SearchRequest& request, CacheOps ops) {
    return Search(*this, request, ops).run();
}

ADObjectList VEDezurBinding::searchByName(std::string_view category, std::string_view attribute,
                                          std::string_view name, CacheOps ops,
                                          const AttrList& attributes) {
    return search({.filter = makeSearchByNameFilter(category, attribute, name),
                   .attributes = *(attributes ? attributes : m_helper.getAttributeList(category))},
                  ops);
}

// The user, or the negative entry, that the name index of the users leads to.
ADObject VEDezurBinding::cachedUserByName(std::string_view attribute, std::string_view name) {
    const bool isIndexed =
        attribute == PN::AD_SAMACCOUNTNAME ||
        (attribute == PN::AD_USERPRINCIPALNAME &&
         Props().getBool(PN::QUORAD_CACHE_UPN_INDEX, defaults::QUORAD_CACHE_UPN_INDEX));
    ObjectHelper* users = helperForCategory(AD_USER_CATEGORY);
    if (!isIndexed || getFlags() || !users || !users->getIDLookUp()) return nullptr;
    const ADObject cached =
        m_cache.fetch(users->getIDLookUp()->indexOf(attribute, name, getDomain()));
    if (cached.isNull() || !equalNoCase(cached.getString(attribute), name)) return nullptr;
    // For an account name the index may answer with the user of a preferred domain.
    const bool isNamesake = attribute == PN::AD_SAMACCOUNTNAME && !isOfDomain(cached, getDomain());
    return isNamesake ? nullptr : cached;
}

ADObject VEDezurBinding::fetchByName(std::string_view category, std::string_view attribute,
                                     std::string_view name, UnixOnly unixOnly, CacheOps ops,
                                     const AttrList& attributes) {
    LOG(logger, TRACE, "ADCB::fetchByName: category=%s attr=%s name=%s unixOnly=%d",
        std::string(category).c_str(), std::string(attribute).c_str(), std::string(name).c_str(),
        unixOnly == UnixOnly::yes);
    const bool wantsUser = category == AD_USER_CATEGORY || category == AD_PRINCIPAL_CATEGORY;
    const ADObject cached =
        wantsUser && has(ops, CacheOps::read) ? cachedUserByName(attribute, name) : nullptr;
    const AttrList list = attributes ? attributes : m_helper.getAttributeList(category);
    const WantedAttributes wanted(*list, ExtendedDN::strip, ops);
    const bool isCandidate =
        isUsable(cached) && (category == AD_PRINCIPAL_CATEGORY || cached.category() == category);
    const bool isHit = isCandidate && wanted.areCoveredBy(cached);

    ADObjectList found;
    try {
        if (isHit && (isCacheOnly(ops) || !m_helper.expired(cached, ops))) {
            found = {wanted.adapt(cached)};
        } else {
            found = searchByName(category, attribute, name, ops, list);
            // The user was deleted or has another name now, but the index still leads to the copy.
            if (isCandidate && !isCacheOnly(ops) && isOfDomain(cached, getDomain()) &&
                !contains(found, cached.guid()))
                readAgain(cached);
        }
    } catch (const ZORVException& error) {
        if (!isHit || !isConnectionFailure(error)) throw;
        found = {wanted.adapt(cached)};
    }
    // Users from a remembered search, or from the fall-back above, may not have been completed yet.
    if (!isCacheOnly(ops))
        for (const ADObject& object : found) completeUser(object, ops);
    if (category == AD_PRINCIPAL_CATEGORY) preferPersons(found);
    if (unixOnly == UnixOnly::no) return onlyObjectOf(found, name);
    // A global catalog's copy has no zone data.
    if (getFlags())
        for (ADObject& object : found)
            object = find(object.dn(), *getAttributesForCategory(category), ops);
    return found.empty() ? nullptr : onlyUnixObjectOf(std::move(found), name);
}

}  // namespace zorv
