// How VEDezurBinding lets an object that has just come from the directory into the cache, and what
// becomes of a cached copy that the directory has contradicted.

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/cache/no_cache_mode.h"
#include "base/cache/object_helper.h"
#include "base/cache/warmed_cache.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caching_binding.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/sid_domains.h"
#include "base/directory/wanted_attributes.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/locate/exclusions.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.cache");

constexpr std::chrono::minutes WARNING_INTERVAL{1};

bool isAccountOrGroup(const ADObject& object) {
    const std::string category = object.category();
    return category == AD_USER_CATEGORY || category == AD_COMPUTER_CATEGORY ||
           category == AD_GROUP_CATEGORY;
}

// Whether `asked` contains every name in `needed`. An empty list asks for every attribute.
bool asksForAll(const AttributeList& asked, const AttributeList& needed) {
    return asked.empty() || std::ranges::all_of(needed, [&](const std::string& name) {
               return listContains(asked, name, Case::ignored);
           });
}

// Whether the configuration excludes the account itself, and not just a domain that the preparation
// has asked about.
bool isExcluded(const ADObject& account) {
    const std::string domain = DN::domainFromDN(account.dn());
    const std::string principal = account.getString(PN::ZORV_USERPRINCIPALNAME);
    const size_t at = principal.rfind('@');
    return isDomainBlocked(domain) || isUpnBlocked(domain) ||
           (at != principal.npos && isUpnBlocked(principal.substr(at + 1)));
}

// Every look-up of the account may end here, so most of them are logged for developers only.
void warnOfFailedPreparation(const ADObject& object, const ZORVException& error) {
    static std::atomic<Clock::Monotonic> nextWarning{};
    const char* const text = "Keeping what is known about %s, because it cannot be prepared: %s";
    const Clock::Monotonic now = monotonicNow();
    if (now < nextWarning.load()) {
        LOG(logger, DEBUG, text, object.dn().c_str(), error.what());
        return;
    }
    nextWarning = now + WARNING_INTERVAL;
    LOG(logger, WARN, text, object.dn().c_str(), error.what());
}

// Remembers for an hour whether the objects above accounts are computers or lie below one.
class ParentKinds final {
public:
    std::optional<bool> find(const std::string& dn) {
        const std::lock_guard hold(m_mutex);
        if (monotonicNow() - m_started > std::chrono::hours(1)) m_areComputers.clear();
        const auto known = m_areComputers.find(dn);
        return known == m_areComputers.end() ? std::nullopt : std::optional(known->second);
    }
    void add(const std::string& dn, bool isComputer) {
        const std::lock_guard hold(m_mutex);
        if (m_areComputers.empty()) m_started = monotonicNow();
        m_areComputers[dn] = isComputer;
    }

private:
    std::mutex m_mutex;
    std::unordered_map<std::string, bool> m_areComputers;
    Clock::Monotonic m_started{};
};

// Each computer may create accounts below itself, and give them any names and Unix data. No
// administrator has made those. With some extensions of the schema they can be ordinary users.
bool isBelowComputer(ADHealingBinding& binding, const std::string& dn) {
    const std::string parent = lower(DN::parent(dn));
    // Most accounts are in organizational units.
    if (!parent.starts_with("cn=")) return false;
    static ParentKinds& parents = *new ParentKinds;
    if (const auto known = parents.find(parent)) return *known;
    bool isComputer = false;
    try {
        const ADObject found =
            binding.ADHealingBinding::fetch({.dn = parent, .attributes = {PN::AD_OBJECTCATEGORY}});
        isComputer = !found.isNull() && found.category() == AD_COMPUTER_CATEGORY;
    } catch (const LDAPNoSuchObjectException&) {
        // This host may not read the container.
    }
    // What a computer has made can contain further accounts.
    isComputer = isComputer || isBelowComputer(binding, parent);
    parents.add(parent, isComputer);
    return isComputer;
}

// Whoever owns an object, such as a computer or what lies below one, can call it a person or group.
// The owner can't change its class, but can hide it.
bool isDisguised(const ADObject& object, const WantedAttributes& wanted) {
    if (object.category() == AD_COMPUTER_CATEGORY) return false;
    const auto isA = [&](const char* name) {
        return listContains(object[PN::AD_OBJECTCLASS], name, Case::ignored);
    };
    if (object.hasValue(PN::AD_OBJECTCLASS))
        return isA(PN::AD_COMPUTER) || !(isA("person") || isA("group"));
    if (!asksForAll(wanted.names(), {PN::AD_OBJECTCLASS, PN::AD_SAMACCOUNTNAME})) return false;
    // Some directories hide the class of all accounts from hosts. Controllers give a computer whose
    // creator isn't an administrator only a name that ends in "$".
    const std::string name = object.getString(PN::AD_SAMACCOUNTNAME);
    return name.empty() || name.ends_with('$');
}

// Removes the former SIDs that belong to our own forest from an object of a foreign domain.
void dropForgedFormerSids(const ADObject& object, const std::string& domain) {
    if (object.isNull() || !object.hasValue(PN::AD_SIDHISTORY)) return;
    ADAttribute::Values sids = object[PN::AD_SIDHISTORY].getValues();
    if (std::erase_if(sids, [&](auto& value) { return isForgedSid(SID(value), domain); }) == 0)
        return;
    LOG(logger, WARN, "Ignoring former SIDs of %s, which belong to our own forest",
        object.dn().c_str());
    object[PN::AD_SIDHISTORY] = std::move(sids);
    object[PN::AD_SIDHISTORY].setClean();
}

// An administrator of another forest can give an account the GUID of one of ours. One that is moved
// to another domain gets a new SID.
bool isSameAccount(const ADObject& previous, const ADObject& fresh) {
    const SID former = previous.sid();
    return previous.guid() == fresh.guid() &&
           (former.empty() || fresh.sid().empty() || CachedObjectHelper::hasSid(fresh, former));
}

}  // namespace

bool VEDezurBinding::isForged(const ADObject& object, const WantedAttributes& wanted) {
    if (object.isNull()) return false;
    if (isOutsideOurForest(getDomain())) {
        const ADObject known = m_cache.fetch(object.guid());
        if (isUsable(known) && DN::isDN(known.dn()) &&
            isForeignDomain(DN::domainFromDN(known.dn())) == Foreign::no) {
            LOG(logger, WARN, "Ignoring %s, which has the GUID of %s", object.dn().c_str(),
                known.dn().c_str());
            return true;
        }
    }
    const char* reason = nullptr;
    // A foreign security principal rightly has the SID of an account in another forest.
    if (isForgedSid(object.sid(), getDomain()) &&
        object.category() != PN::AD_FOREIGN_SECURITY_PRINCIPAL)
        reason = "whose SID belongs to our own forest";
    else if (!isAccountOrGroup(object))
        return false;
    else if (isDisguised(object, wanted))
        reason = "which is no person or group";
    else if (isBelowComputer(*this, object.dn()))
        reason = "which lies below a computer";
    else
        return false;
    LOG(logger, WARN, "Ignoring %s, %s", object.dn().c_str(), reason);
    return true;
}

bool VEDezurBinding::admit(ADObject& fresh, const ADObject& previous,
                           const WantedAttributes& wanted, CacheOps ops) {
    wanted.mark(fresh);
    const bool hasPrevious = isUsable(previous) && isSameAccount(previous, fresh);
    return prepareOrKeep(fresh, hasPrevious ? wanted.adapt(previous) : nullptr, wanted, ops);
}

bool VEDezurBinding::prepareOrKeep(ADObject& fresh, const ADObject& previous,
                                   const WantedAttributes& wanted, CacheOps ops) {
    dropForgedFormerSids(fresh, getDomain());
    dropForgedFormerSids(previous, getDomain());
    const ADObject answer = fresh;
    try {
        prepare(fresh, previous, ops);
        return true;
    } catch (const ZORVException& error) {
        if (previous.isNull() || !isAccountOrGroup(previous)) throw;
        if (isBlockedName(error) && isExcluded(answer)) {
            m_cache.flush(previous);
            throw;
        }
        if (!wanted.areCoveredBy(previous)) throw;
        warnOfFailedPreparation(previous, error);
    }
    fresh = previous.clone();
    std::vector<std::string> renewed;
    for (const std::string_view name : ACCOUNT_STATE) {
        if (!cachedAttributesCover(answer, {std::string(name)})) continue;
        if (!answer.copyAttribute(fresh, name)) fresh.erase(name);
        renewed.emplace_back(name);
    }
    if (has(ops, CacheOps::store))
        m_cache.storeUpdateAttrs(fresh, renewed, ZorvCache::Indexes::keep);
    completeUser(fresh, ops);
    return false;
}

void VEDezurBinding::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    if (has(ops, CacheOps::unprepared))
        return ObjectHelper::instance().preserveLocalAttrs(fresh, previous, ops);
    if (has(ops, CacheOps::prepareFromCache) && !NoCacheMode::isSet()) {
        ADObject prepared = fresh.clone();
        m_helper.prepare(prepared, previous, cacheOnlyOps);
        if (!WarmedCache::isLost()) {
            fresh = prepared;
            return;
        }
    }
    m_helper.prepare(fresh, previous, without(ops, CacheOps::prepareFromCache));
}

bool VEDezurBinding::storeUnlessPartial(const ADObject& fresh, const ADObject& previous,
                                        const WantedAttributes& wanted) {
    if (!getFlags() && isUsable(previous) && isAccountOrGroup(previous)) {
        const AttrList whole = getAttributesForCategory(previous.category());
        if (cachedAttributesMatch(previous, *whole) && !cachedAttributesMatch(fresh, *whole) &&
            !asksForAll(wanted.names(), *whole)) {
            const bool hasChanged =
                fresh.hasValue(PN::AD_USNCHANGED) && previous.adUsnChanged(fresh);
            if (hasChanged) expire(previous);
            return false;
        }
    }
    storePrepared(m_cache, fresh, previous);
    return true;
}

void VEDezurBinding::expire(const ADObject& cached) {
    cached.setExpireTime(wallSeconds());
    m_cache.storeUpdateAttrs(cached, {PN::ZORV_OBJECTEXPIRETIME}, ZorvCache::Indexes::keep);
}

void VEDezurBinding::readAgain(const ADObject& cached) {
    if (cached.isNull()) return;
    const Guid guid = cached.guid();
    if (getFlags() || !isUsable(cached) || !isAccountOrGroup(cached) || isPlaceholder(cached) ||
        cacheKey(cached) != guid)
        return m_cache.flush(cached);
    // The preparation may look up the very name that has led here.
    thread_local std::vector<Guid> underWay;
    if (std::ranges::count(underWay, guid) > 0) return;
    expire(cached);
    underWay.push_back(guid);
    try {
        // With the cached profile of a leaver, the Unix name would go back from a newcomer.
        fetch(guid.toDN(), *getAttributesForCategory(cached.category()), refreshOps);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Cannot read %s again: %s", cached.dn().c_str(), error.what());
    }
    underWay.pop_back();
}

}  // namespace zorv
