#include "base/trusts/trust_discovery.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>

#include "base/directory/find.h"
#include "base/directory/paged_search_data.h"
#include "base/domains/closed_domains.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/locate/exclusions.h"
#include "base/locate/sites.h"
#include "base/trusts/forest_trust_info.h"
#include "base/trusts/ntlm_names.h"
#include "base/trusts/trust_object.h"
#include "base/trusts/trust_search.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

void stopIfInterrupted() {
    if (isShuttingDown())
        throw TryAgainException("Stopping trusted domain update because system is shutting down");
    if (!isConnected())
        throw TryAgainException(
            "Stopping trusted domains update because the system is in disconnected mode");
}

bool isForcedOutbound(const std::string& name) {
    const bool forced = listContains(*Props().getValueList(PN::QUORAD_ONE_WAY_X_FOREST_TRUST_FORCE),
                                     name, Case::ignored);
    LOG(logger, DEBUG, "domain %s is forced out bound trust: %s", name.c_str(),
        boolToString(forced).c_str());
    return forced;
}

// Of several entries with one name, the last one stays.
void removeDuplicates(std::vector<DomainInfo>& entries) {
    std::map<std::string, size_t> remaining;
    for (const DomainInfo& entry : entries) ++remaining[entry.name];
    std::erase_if(entries, [&](const DomainInfo& entry) {
        if (--remaining[entry.name] == 0) return false;
        LOG(logger, DEBUG, "Found duplicate trusted domain entry: %s!", entry.name.c_str());
        return true;
    });
}

// Whether the trust is one to the domain `name`, or to the forest that has it.
bool leadsTo(const DomainInfo& trust, const std::string& name) {
    const auto covers = [&](const std::string& top) {
        return name == top || name.ends_with("." + top);
    };
    if (covers(trust.name)) return true;
    if (trust.forestTrustInfo.empty()) return false;
    try {
        // The forest's other trees.
        return std::ranges::any_of(TrustForestTrustInfo(trust.forestTrustInfo).suffixes(), covers,
                                   upper);
    } catch (const BadDataException&) {
        return false;
    }
}

class TrustDiscovery final {
public:
    explicit TrustDiscovery(const DomainList& current) : m_current(current) {}

    DiscoveredDomains run();

private:
    void searchOwnForest();
    void noteAnswer(const TrustObjects& objects, bool isWholeForest);

    // These return whether the entry goes into the list.
    bool visit(TrustObject& object);
    bool isWantedTrust(TrustObject& trust);
    bool readTrustAgain(TrustObject& trust);
    bool accept(TrustVerdict verdict, const std::string& name);
    bool visitTrust(DomainInfo& trust);
    bool visitOutboundTrust(DomainInfo& trust, bool forced);
    bool followTrust(DomainInfo& trust, TrustDirection direction);

    void queueDomainsBehind(const DomainInfo& trust, TrustDirection direction,
                            const TrustObjects& objects);
    void readNtlmNames(const DomainInfo& forest);
    void addDomainsOfZonedUsers();
    void addDomainOfZonedUsers(const std::string& name);
    bool isReachable(const std::string& name) const;
    bool isUnconfirmed(const DomainInfo& entry) const;
    bool isGone(const DomainInfo& entry) const;
    void findGoneTrusts();
    void carryOver();

    void setDomainSite(DomainInfo& entry, const char* kind) const;
    void countFailure(const std::string& name);
    bool isListed(const std::string& name) const;
    bool leavesOwnForest(const DomainInfo& trust) const {
        return trust.foreign && trust.name != m_joined->forest;
    }
    bool isOtherForest(const DomainInfo& trust) const {
        return (trust.trustAttributes & TRUST_FOREST_TRANSITIVE) && trust.name != m_joined->forest;
    }

    const DomainList& m_current;
    const JoinedDomainPtr m_joined = requireJoinedDomain();
    const bool m_followsTrusts =
        Props().getBool(PN::QUORAD_LDAP_TRUST_ENABLED, defaults::QUORAD_LDAP_TRUST_ENABLED);

    DiscoveredDomains m_result;
    TrustObjects m_ownForest;
    std::deque<TrustObject> m_toVisit;
    // The names that have been queued. Later objects with one of these names are ignored.
    std::set<std::string> m_queued;
    std::set<std::string> m_followed;
    // Outbound trusts that count only when a zone has users of their domain.
    std::map<std::string, DomainInfo> m_setAside;
    bool m_hasForeignOutbound = false;
    // The trusts by which our users or hosts get to another domain.
    std::vector<DomainInfo> m_waysOut;

    // The domains whose objects a search has returned, and the names for which a search or DNS
    // look-up has failed.
    std::set<std::string> m_answered;
    // The names of all objects that the searches have returned.
    std::set<std::string> m_seen;
    bool m_sawOwnForest = false;
    std::set<std::string> m_failed;
    bool m_isComplete = true;
};

DiscoveredDomains TrustDiscovery::run() {
    searchOwnForest();
    while (!m_toVisit.empty()) {
        stopIfInterrupted();
        TrustObject object = std::move(m_toVisit.front());
        m_toVisit.pop_front();
        if (visit(object)) m_result.entries.push_back(std::move(object.info));
    }
    findGoneTrusts();
    if (m_hasForeignOutbound) addDomainsOfZonedUsers();
    chkNtlmDomainNames(m_result.entries);
    stopIfInterrupted();
    removeDuplicates(m_result.entries);
    if (m_result.entries.empty()) return std::move(m_result);
    carryOver();
    return std::move(m_result);
}

void TrustDiscovery::searchOwnForest() {
    LOG(logger, DEBUG, "Getting NTLM to AD Domain map within our forest ...");
    addDomainListToForestNTLMMap(m_joined->forest, nullptr);
    LOG(logger, DEBUG, "Refreshing domain info map");
    const ADObjectList objects =
        searchGCorDC(TRUST_SEARCH_FILTER, "", trustAttrList(), trustAttrList(), defaultOps);
    LOG(logger, DEBUG, "searchGCorDC returns %zu objects", objects.size());
    m_ownForest = readTrustObjects(objects);
    // A SID belongs to the first entry that has it, so the forest's own domains come first.
    std::ranges::stable_partition(m_ownForest, &TrustObject::isDomainObject);
    // Without an open catalog, only the joined domain has answered.
    m_sawOwnForest = openCatalog() && gcBinding()->isAvailable();
    noteAnswer(m_ownForest, m_sawOwnForest);
    for (const TrustObject& object : m_ownForest) {
        m_toVisit.push_back(object);
        m_queued.insert(object.info.name);
    }
}

void TrustDiscovery::noteAnswer(const TrustObjects& objects, bool isWholeForest) {
    for (const TrustObject& object : objects) {
        m_seen.insert(object.info.name);
        if (object.isDomainObject) m_answered.insert(object.info.name);
    }
    if (!isWholeForest) m_isComplete = false;
}

bool TrustDiscovery::visit(TrustObject& object) {
    DomainInfo& entry = object.info;
    LOG(logger, DEBUG, "Category=%s name=%s sid=%s",
        object.isDomainObject ? PN::AD_DOMAIN_DNS : PN::AD_TRUSTED_DOMAIN, entry.dn.c_str(),
        entry.sid.toMSString().c_str());
    if (isDomainBlocked(entry.name)) {
        LOG(logger, DEBUG, "Skipping (velmorix.conf) excluded domain trust %s", entry.name.c_str());
        return false;
    }
    if (!object.isDomainObject) return isWantedTrust(object) && visitTrust(entry);
    setDomainSite(entry, "DomainDNS");
    entry.trustDirection = TrustDirection::twoWay;
    entry.trustAttributes = TRUST_WITHIN_FOREST;
    entry.trustType = TrustType::uplevel;
    return true;
}

bool TrustDiscovery::isWantedTrust(TrustObject& trust) {
    const std::string name = trust.info.name;
    if (hasDomainObject(m_ownForest, name)) {
        LOG(logger, DEBUG, "Removing duplicate of a forest domain from list %s", name.c_str());
        return false;
    }
    if (!m_followsTrusts) {
        LOG(logger, DEBUG, "Trust search disabled.  No transitive trust info retrieved for %s",
            name.c_str());
        return false;
    }
    if (!trust.hasTrustAttributes && !readTrustAgain(trust)) {
        LOG(logger, INFO, "Can't find trust information for %s", name.c_str());
        return false;
    }
    const TrustVerdict verdict = skipDomainOrTrust(trust.info, m_ownForest);
    // Another trust may still lead to the domain.
    if (verdict == TrustVerdict::skip && !isListed(name)) m_queued.erase(name);
    return accept(verdict, name);
}

bool TrustDiscovery::readTrustAgain(TrustObject& trust) {
    try {
        const ADObject object = find(trust.info.dn, trustAttrList(), defaultOps);
        if (!isUsable(object)) return false;
        DomainInfo fresh = readTrustObject(object).info;
        fresh.name = trust.info.name;
        fresh.foreign = trust.info.foreign;
        trust.info = std::move(fresh);
        return true;
    } catch (const ZORVException&) {
        countFailure(trust.info.name);
        return false;
    }
}

bool TrustDiscovery::accept(TrustVerdict verdict, const std::string& name) {
    if (verdict == TrustVerdict::couldNotAsk) countFailure(name);
    return verdict == TrustVerdict::keep;
}

bool TrustDiscovery::visitTrust(DomainInfo& trust) {
    const TrustDirection direction = trust.trustDirection;
    if (direction != TrustDirection::inbound) m_waysOut.push_back(trust);
    if (trust.trustType == TrustType::mit) {
        trust.sid = placeholderSid();
        trust.trustDirection = TrustDirection::outbound;
        setDomainSite(trust, "MIT domain");
    }
    const bool forced = isForcedOutbound(trust.name);
    if (direction != TrustDirection::inbound) {
        if (forced || direction != TrustDirection::twoWay) return visitOutboundTrust(trust, forced);
    } else if (Props().getBool(PN::QUORAD_SKIP_INBOUND_TRUSTS, false)) {
        LOG(logger, DEBUG, "Skip probing inbound trusts %s", trust.name.c_str());
        return false;
    }
    setDomainSite(trust, "inbound or two-way trust");
    if (trust.trustAttributes & (TRUST_WITHIN_FOREST | TRUST_FOREST_TRANSITIVE))
        return followTrust(trust, direction);
    trust.foreign = true;
    return true;
}

bool TrustDiscovery::visitOutboundTrust(DomainInfo& trust, bool forced) {
    if (trust.trustAttributes == 0 ||
        (trust.trustAttributes & (TRUST_QUARANTINED | TRUST_FOREST_TRANSITIVE)))
        m_hasForeignOutbound = true;
    trust.foreign = true;
    if (forced) trust.trustDirection = TrustDirection::outbound;
    m_result.outbound = OutboundTrusts::some;
    if (Props().getBool(PN::QUORAD_SKIP_UNUSED_OUTBOUND_TRUSTS, false)) {
        LOG(logger, DEBUG, "Outbound trust will be included if it has zoned users: %s",
            trust.name.c_str());
        m_setAside.emplace(trust.name, trust);
        return false;
    }
    setDomainSite(trust, "outbound trust");
    return true;
}

bool TrustDiscovery::followTrust(DomainInfo& trust, TrustDirection direction) {
    if (trust.trustAttributes & TRUST_FOREST_TRANSITIVE) trust.foreign = true;
    if (!m_followed.insert(trust.name).second) return !m_failed.contains(trust.name);
    LOG(logger, DEBUG, "Checking remote %s %s, %s trust, type: %d",
        trust.trustAttributes & TRUST_WITHIN_FOREST ? "domain" : "forest", trust.name.c_str(),
        direction == TrustDirection::twoWay ? "two-way" : "inbound",
        static_cast<int>(trust.trustType));
    stopIfInterrupted();
    const std::optional<FoundTrusts> found =
        getDomainTrusts(trust.name, trust.site, TRUST_SEARCH_FILTER, trustAttrList());
    if (!found) {
        countFailure(trust.name);
        return false;
    }
    TrustObjects objects = readTrustObjects(found->objects);
    if (leavesOwnForest(trust)) dropForgedObjects(objects, m_ownForest);
    noteAnswer(objects, found->isWholeForest);
    queueDomainsBehind(trust, direction, objects);
    stopIfInterrupted();
    if (isOtherForest(trust)) readNtlmNames(trust);
    return true;
}

void TrustDiscovery::queueDomainsBehind(const DomainInfo& trust, TrustDirection direction,
                                        const TrustObjects& objects) {
    for (TrustObject object : objects) {
        DomainInfo& entry = object.info;
        if (m_queued.contains(entry.name)) continue;
        if (!object.isDomainObject && !accept(skipDomainOrTrust(entry, objects), entry.name))
            continue;
        LOG(logger, DEBUG, "Adding new domain to list %s", entry.name.c_str());
        entry.site = trust.site;
        // Nothing that lies behind a foreign domain can be a part of our forest.
        entry.foreign = leavesOwnForest(trust);
        if (isOtherForest(trust)) {
            entry.trustDirection = direction;
            entry.trustType = trust.trustType;
        }
        m_queued.insert(entry.name);
        m_toVisit.push_back(std::move(object));
    }
}

void TrustDiscovery::readNtlmNames(const DomainInfo& forest) {
    LOG(logger, DEBUG, "Searching for NTLM Domain Names within forest %s", forest.name.c_str());
    try {
        addDomainListToForestNTLMMap(
            forest.name, bindForTrustSearch({.domain = forest.name, .site = forest.site}).get());
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Failed to get NTLM names for domain %s: %s", forest.name.c_str(),
            e.what());
        countFailure(forest.name);
    }
}

// Adds the domains that the zones' foreign users come from. A forest that doesn't trust ours can't
// be asked for its domains.
void TrustDiscovery::addDomainsOfZonedUsers() {
    std::set<std::string> domains;
    try {
        const ZoneHierarchyPtr zones = loadedZoneHierarchy();
        for (const ExtSchemaPtr& schema : zones->schemas())
            schema->getDomainsOfForeignUsers(domains);
        if (!zones->isComplete()) m_isComplete = false;
    } catch (const std::exception&) {
        LOG(logger, WARN, "Problem loading outbound child trust domains");
        countFailure({});
    }
    for (const std::string& domain : domains) {
        stopIfInterrupted();
        addDomainOfZonedUsers(upper(domain));
    }
}

void TrustDiscovery::addDomainOfZonedUsers(const std::string& name) {
    // The domains of a forest come back with the trust to the forest.
    if ((isTrustGone(name) || m_result.gone.contains(name)) && !isReachable(name)) return;
    const DomainInfo* before = m_current.find(name);
    if (isListed(name) || (before && isUnconfirmed(*before))) {
        LOG(logger, DEBUG, "Foreign domain already in the list: %s", name.c_str());
        return;
    }
    const std::optional<bool> known = lookUpDomainInDNS(name);
    if (!known) return countFailure(name);
    if (!*known) {
        LOG(logger, DEBUG, "Foreign domain not in DNS: %s", name.c_str());
        return;
    }
    const DomainInfo madeUp{.dn = "CN=outboundTrust," + DN::dnFromDomain(name),
                            .name = name,
                            .trustAttributes = TRUST_FOREST_TRANSITIVE,
                            .trustDirection = TrustDirection::outbound,
                            .foreign = true};
    DomainInfo entry = m_setAside.try_emplace(name, madeUp).first->second;
    setDomainSite(entry, "outbound trust (with zoned users)");
    m_result.entries.push_back(std::move(entry));
}

// Whether any trust that exists now leads to the domain. Only one to a forest leads further than to
// the trusted domain itself.
bool TrustDiscovery::isReachable(const std::string& name) const {
    return std::ranges::any_of(m_waysOut, [&](const DomainInfo& trust) {
        return trust.trustAttributes & TRUST_FOREST_TRANSITIVE ? leadsTo(trust, name)
                                                               : trust.name == name;
    });
}

// Whether a failure has kept this run from learning what became of an entry of the current list.
bool TrustDiscovery::isUnconfirmed(const DomainInfo& entry) const {
    if (m_isComplete) return false;
    return m_failed.contains(entry.name) ||
           (!m_queued.contains(entry.name) && !m_answered.contains(holdingDomain(entry)));
}

// Whether the directory that held the entry's object has answered without any object of that name.
bool TrustDiscovery::isGone(const DomainInfo& entry) const {
    if (m_seen.contains(entry.name) || isListed(entry.name)) return false;
    const std::string holder = holdingDomain(entry);
    // A domain holds its own domain object, which only the forest's global catalog can miss.
    return holder == entry.name ? !entry.foreign && m_sawOwnForest : m_answered.contains(holder);
}

void TrustDiscovery::findGoneTrusts() {
    for (const DomainInfo& entry : m_current)
        if (isGone(entry)) m_result.gone.insert(entry.name);
    // The domains of a forest go with the trust to the forest, which was the only way to ask it.
    const auto hasLostTrustTo = [&](const std::string& name) {
        return std::ranges::any_of(m_current, [&](const DomainInfo& trust) {
            return m_result.gone.contains(trust.name) && leadsTo(trust, name);
        });
    };
    for (const DomainInfo& entry : m_current)
        if (entry.foreign && !m_seen.contains(entry.name) && !isListed(entry.name) &&
            hasLostTrustTo(entry.name) && !isReachable(entry.name))
            m_result.gone.insert(entry.name);
}

// Keeps the entries of the current list that could not be checked. An entry is dropped only when
// the directory that held its object has answered without it.
void TrustDiscovery::carryOver() {
    for (const DomainInfo& entry : m_current) {
        if (!isUnconfirmed(entry) || isListed(entry.name) || isDomainBlocked(entry.name) ||
            m_result.gone.contains(entry.name))
            continue;
        LOG(logger, DEBUG, "Keeping domain %s, about which nobody could be asked",
            entry.name.c_str());
        m_result.entries.push_back(entry);
        if (entry.trustDirection == TrustDirection::outbound)
            m_result.outbound = OutboundTrusts::some;
    }
}

void TrustDiscovery::setDomainSite(DomainInfo& entry, const char* kind) const {
    std::string site;
    try {
        site = getPreferredSite(entry.name);
    } catch (const ZORVException&) {
        if (const DomainInfo* before = m_current.find(entry.name)) site = before->site;
    }
    LOG(logger, DEBUG, "Site for %s %s: %s", kind, entry.name.c_str(), site.c_str());
    if (!site.empty()) entry.site = site;
}

void TrustDiscovery::countFailure(const std::string& name) {
    ++m_result.failures;
    m_failed.insert(name);
    m_isComplete = false;
}

bool TrustDiscovery::isListed(const std::string& name) const {
    return std::ranges::find(m_result.entries, name, &DomainInfo::name) != m_result.entries.end();
}

}  // namespace

DiscoveredDomains discoverDomains(const DomainList& current) {
    return TrustDiscovery(current).run();
}

}  // namespace zorv
