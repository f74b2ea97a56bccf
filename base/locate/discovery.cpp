#include "base/locate/discovery.h"

#include <algorithm>
#include <exception>

#include "base/dns/sntp.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/locate/exclusions.h"
#include "base/locate/kset.h"
#include "base/locate/network_state.h"
#include "base/locate/probes.h"
#include "base/locate/service_records.h"
#include "base/locate/side_by_side.h"
#include "base/locate/sites.h"
#include "base/locate/slots.h"
#include "base/locate/sniffing.h"
#include "base/locate/sweep.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

using std::chrono::seconds;

// One search for controllers. It tries source after source until one gives a usable server.
class Discovery final {
public:
    Discovery(const std::string& domain, ServiceType service, GetDCFlags flags, Deadline deadline,
              bool preferSystemCopy)
        : m_domain(domain),
          m_service(service),
          m_flags(flags),
          m_deadline(deadline),
          m_preferSystemCopy(preferSystemCopy) {}

    // Runs the search and returns the usable servers, best first.
    LiveServers GetDomainControllersFromDNS();

private:
    bool has(GetDCFlags flag) const { return m_flags & flag; }

    // The stored favorite; empty when there is none or it is known to be dead.
    std::string findFavorite() const;
    // The servers listed for `site`. Nothing when there are none or the look-up failed.
    std::optional<ServerList> lookUp(const std::string& site);
    bool addServers(const std::string& site);
    void addConfiguredCatalogs(const std::string& site);
    void add(ServerEntry server);
    void add(const std::string& name) { add(ServerEntry{lower(name), serviceOf(m_service).port}); }
    std::vector<std::string> findSites();
    // Sniffs the candidates added so far, returns the usable ones, and empties the candidate list.
    LiveServers choose(GetDCFlags more = GETDC_FLAGS_NONE, Rounds rounds = Rounds::all);
    bool isKnownToBeOfNoUse(const std::string& server) const;
    LiveServers ask(ServerList servers, GetDCFlags flags, Rounds rounds = Rounds::all);

    const std::string& m_domain;
    const ServiceType m_service;
    const GetDCFlags m_flags;
    const Deadline m_deadline;
    const bool m_preferSystemCopy;
    const Clock::Monotonic m_start = monotonicNow();
    ServerList m_added;
    // The last failure to ask a source or to resolve a server. It is thrown when nothing is found.
    std::exception_ptr m_failure;
};

LiveServers Discovery::GetDomainControllersFromDNS() {
    LiveServers found;
    const std::string favorite = findFavorite();
    const bool asksFavorite = !favorite.empty() && !has(GETDC_FLAGS_GET_ALL);
    if (!favorite.empty()) add(favorite);
    if (asksFavorite) {
        found = choose(GETDC_FLAGS_DEEP_SWEEP, Rounds::first);
        if (!found.empty()) return found;
    }
    const std::vector<std::string> sites = findSites();
    const bool siteBySite = !(has(GETDC_FLAGS_GET_ALL) && has(GETDC_FLAGS_ANY_SITE));
    for (const std::string& site : sites) {
        if (!addServers(site) || !siteBySite) continue;
        found = choose();
        if (!found.empty()) return found;
    }
    LOG(logger, DEBUG, "NST:GetDCsFromDNS: get DCs in any sites.");
    // After a failed DNS look-up, reading the configuration would only take more time.
    if (!addServers("") && !m_failure && m_service == ServiceType::gc)
        addConfiguredCatalogs(sites.empty() ? "" : sites.front());
    found = choose();
    if (found.empty() && asksFavorite) {
        // The favorite may just be slow, and a slow controller is better than none.
        add(favorite);
        found = choose(GETDC_FLAGS_DEEP_SWEEP | GETDC_FLAGS_DONT_READ_CACHE);
    }
    if (found.empty() && m_failure) std::rethrow_exception(m_failure);
    return found;
}

std::string Discovery::findFavorite() const {
    if (has(GETDC_FLAGS_IGNORE_KSET)) return {};
    std::string favorite = getDCFromKset(m_domain, m_service, has(GETDC_FLAGS_WRITABLE), m_deadline,
                                         m_preferSystemCopy);
    const DCInfoPtr known = internalGetDCInfo(favorite);
    if (!known || known->up) return favorite;
    LOG(logger, DEBUG, "Favorite DC is marked dead (%s). Rescan entire list", favorite.c_str());
    return {};
}

std::optional<ServerList> Discovery::lookUp(const std::string& site) {
    try {
        return PropLookup(m_service, m_domain, site, m_deadline);
    } catch (const ZORVException&) {
        m_failure = std::current_exception();
        return std::nullopt;
    }
}

bool Discovery::addServers(const std::string& site) {
    std::optional<ServerList> servers = lookUp(site);
    if (!servers) {
        LOG(logger, DEBUG, "Failed to find %s service for domain:%s in site:%s",
            serviceOf(m_service).label, m_domain.c_str(), site.empty() ? "any" : site.c_str());
        return false;
    }
    std::ranges::stable_sort(*servers, {}, [](const ServerEntry& server) {
        return std::pair(server.priority, -server.weight);
    });
    for (ServerEntry& server : *servers) add(std::move(server));
    return true;
}

void Discovery::addConfiguredCatalogs(const std::string& site) {
    try {
        for (const std::string& name : catalogsFromConfigurationSlot()(m_domain, site)) add(name);
    } catch (const ZORVException&) {
        m_failure = std::current_exception();
    }
}

void Discovery::add(ServerEntry server) {
    const auto isSame = [&](const ServerEntry& other) {
        return other.name == server.name && other.port == server.port;
    };
    if (std::ranges::none_of(m_added, isSame)) m_added.push_back(std::move(server));
}

// The names of this host's site and of the next closest site. When one of them isn't known, a
// controller is asked.
std::vector<std::string> Discovery::findSites() {
    const bool wantsNext = Props().getBool(PN::QUORAD_NEXT_CLOSEST_SITE_LOOKUP_ENABLED,
                                           defaults::QUORAD_NEXT_CLOSEST_SITE_LOOKUP_ENABLED);
    DomainSites sites = getDomainSites(m_domain, m_domain == getKsetDomain());
    if (sites.preferred.empty() || (wantsNext && sites.nextClosest.empty())) {
        LiveServers found;
        if (const auto servers = lookUp({}))
            found = ask(*servers, has(GETDC_FLAGS_DONT_READ_CACHE) ? GETDC_FLAGS_DONT_READ_CACHE
                                                                   : GETDC_FLAGS_NONE);
        if (!found.empty()) {
            const DCInfo& dc = *found.front().dc;
            DomainSites told = getDomainSites(dc.forest, false);
            if (told.preferred.empty()) told = {dc.clientSite, dc.nextClosestSite};
            if (!told.preferred.empty()) sites = std::move(told);
        }
    }
    LOG(logger, DEBUG, "NST:GetDCsFromDNS: preferred site: %s", sites.preferred.c_str());
    LOG(logger, DEBUG, "NST:GetDCsFromDNS: next closest site: %s", sites.nextClosest.c_str());

    std::vector<std::string> names{sites.preferred};
    if (wantsNext && sites.nextClosest != sites.preferred) names.push_back(sites.nextClosest);
    std::erase(names, "");
    return names;
}

LiveServers Discovery::choose(GetDCFlags more, Rounds rounds) {
    const ServerList servers = std::exchange(m_added, {});
    if (!has(GETDC_FLAGS_NO_LIVE_TEST)) return ask(servers, m_flags | more, rounds);
    LiveServers untested;
    for (const ServerEntry& server : servers) untested.push_back({server, nullptr});
    return untested;
}

// Whether this search has found that the server lacks what the service needs. One server stands in
// several lists, and each probe of a filtered port costs the whole time-out.
bool Discovery::isKnownToBeOfNoUse(const std::string& server) const {
    const DCInfoPtr dc = getDCInfo(server, Sniff::never);
    return dc && dc->up && dc->pinged >= m_start && isProbedFor(m_service, *dc) &&
           !CheckGoodService(m_service, *dc, has(GETDC_FLAGS_WRITABLE));
}

LiveServers Discovery::ask(ServerList servers, GetDCFlags flags, Rounds rounds) {
    std::erase_if(servers,
                  [this](const ServerEntry& server) { return isKnownToBeOfNoUse(server.name); });
    try {
        return SniffList(servers, m_domain, m_service, flags, m_deadline, rounds);
    } catch (const ZORVException&) {
        m_failure = std::current_exception();
        return {};
    }
}

// LDAP, KDC and kpasswd share their favorite, so that this host uses one controller for all three.
ServiceType groupOf(ServiceType service) {
    return service == ServiceType::kdc || service == ServiceType::kpasswd ? ServiceType::ldap
                                                                          : service;
}

// Makes the best of `dcs` the favorite for the service `asked`, and for each service that has no
// favorite yet.
void updateFavorites(FavoriteDCs& favorites, ServiceType asked, const std::vector<DCInfoPtr>& dcs) {
    for (const Service& service : SERVICES) {
        FavoriteDC& favorite = favorites[static_cast<size_t>(service.type)];
        const bool overwrite = groupOf(service.type) == groupOf(asked);
        for (const bool writable : {false, true}) {
            std::string& name = writable ? favorite.writable : favorite.any;
            if (!name.empty() && !overwrite) continue;
            const auto best = std::ranges::find_if(dcs, [&](const DCInfoPtr& dc) {
                return CheckGoodService(groupOf(service.type), *dc, writable);
            });
            if (best != dcs.end()) name = (*best)->name;
        }
    }
}

// Stores what a search has found, so that the next search of any process starts there.
void saveDC(const std::string& domain, ServiceType service, GetDCFlags flags,
            const LiveServers& found) {
    std::vector<DCInfoPtr> dcs;
    for (const LiveServer& live : found) dcs.push_back(live.dc);
    networkState().saveDCs(domain, dcs, flags & GETDC_FLAGS_DEEP_SWEEP);

    if (service == ServiceType::gc) {
        const std::string forest = lower(loadSettingWithDefault("forest", ""));
        const auto ours =
            std::ranges::find(dcs, forest, [](const DCInfoPtr& dc) { return dc->forest; });
        if (ours != dcs.end()) saveToKset("globalcatalog", (*ours)->name);
    }
    // A global catalog may be of another domain.
    std::erase_if(dcs, [&](const DCInfoPtr& dc) { return dc->domain != domain; });
    if (dcs.empty()) return;
    FavoriteDCs favorites = getDCListFromKset(domain);
    updateFavorites(favorites, service, dcs);
    saveDCListToKset(domain, favorites);
    if (domain != getKsetDomain()) return;
    const std::string& reader = favorites[static_cast<size_t>(ServiceType::ldap)].any;
    saveToKset("domaincontroller", reader.empty() ? dcs.front()->name : reader);
}

// Whether DNS lists a single controller for the whole domain. A domain's only global catalog may
// have others beside it.
bool isOnlyController(const std::string& domain, ServiceType service) {
    if (service == ServiceType::gc) return false;
    try {
        const auto servers = PropLookup(service, domain, /*site=*/{}, Deadline::after(seconds(1)));
        return servers && servers->size() == 1;
    } catch (const ZORVException&) {
        return false;
    }
}

// Those of the `servers` that count as dead, but are back. One look-up may ask for them 20 times,
// and must not wait each time for one that is silent or hangs.
LiveServers findRevived(ServerList servers, const std::string& domain, ServiceType service,
                        GetDCFlags flags) {
    std::vector<DCInfoPtr> dead;
    std::erase_if(servers, [&](const ServerEntry& server) {
        const DCInfoPtr dc = internalGetDCInfo(server.name);
        if (!dc || dc->up || monotonicNow() < dc->restsUntil) return true;
        dead.push_back(dc);
        return false;
    });
    LiveServers found = SniffList(servers, domain, service, flags | GETDC_FLAGS_DONT_READ_CACHE,
                                  Deadline::never(), Rounds::first);
    if (!found.empty()) return found;
    // One that answers may have services that are still starting, so that is not remembered.
    for (const DCInfoPtr& dc : dead) {
        const auto resting = std::make_shared<DCInfo>(*dc);
        resting->restsUntil = monotonicNow() + std::chrono::milliseconds(500);
        networkState().UpdateDCInfo(resting);
    }
    return {};
}

}  // namespace

ServerList getDCsForDomain(std::string_view domain, ServiceType service, GetDCFlags flags,
                           Deadline deadline, bool preferSystemCopy) {
    const std::string name = lower(domain);
    LOG(logger, TRACE, "NST:getDCsForDomain: domain=%s serviceType:%s flag=0x%x", name.c_str(),
        serviceOf(service).name, flags);
    const bool isForTickets = service == ServiceType::kdc || service == ServiceType::kpasswd;
    if (!isForTickets && isMitRealmSlot()(name))
        throw BaseException("There is no directory service for MIT realm: " + name,
                            result::MIT_REALM);
    if (isDomainBlocked(name)) return {};

    LiveServers found =
        Discovery(name, service, flags, deadline, preferSystemCopy).GetDomainControllersFromDNS();
    if (found.empty() && deadline.hasPassed())
        throw TimeoutException(
            VS("No %s server of %s was found in time", serviceOf(service).label, name.c_str()));
    if (!(flags & GETDC_FLAGS_GET_ALL) && found.size() > 1) found.resize(1);
    if (!(flags & GETDC_FLAGS_NO_LIVE_TEST)) saveDC(name, service, flags, found);

    ServerList servers;
    for (LiveServer& live : found) servers.push_back(std::move(live.server));
    LOG(logger, DEBUG, "O:NST:getDCsForDomain: result: %s", serverListToString(servers).c_str());
    return servers;
}

ServerList getOtherDC(std::string_view domain, ServiceType service,
                      const std::vector<std::string>& tried, GetDCFlags flags) {
    ServerList others = getDCsForDomain(
        domain, service,
        flags | GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE | GETDC_FLAGS_NO_LIVE_TEST);
    std::erase_if(others, [&](const ServerEntry& server) {
        return listContains(tried, server.name, Case::ignored);
    });
    // Nobody contradicts a domain's only controller, so its time counts.
    if (others.empty() && tried.size() == 1 && isOnlyController(lower(domain), service))
        reportWrongClock(domain);
    // One group that is pinged side by side.
    if (others.size() > SIDE_BY_SIDE) others.resize(SIDE_BY_SIDE);
    LiveServers found = SniffList(others, lower(domain), service, flags, Deadline::never());
    if (found.empty()) found = findRevived(std::move(others), lower(domain), service, flags);
    // A renamed controller may still have its former name in DNS.
    std::erase_if(found, [&](const LiveServer& live) {
        return std::ranges::any_of(
            tried, [&](const auto& name) { return whereToFind(name) == live.dc->address; });
    });
    if (found.empty()) return {};
    return {std::move(found.front().server)};
}

std::string getDCForDomain(std::string_view domain, ServiceType service, GetDCFlags flags,
                           std::string_view otherwise, Deadline deadline, bool preferSystemCopy) {
    const std::string name = domain.empty() ? getKsetDomain() : lower(domain);
    try {
        const ServerList servers =
            getDCsForDomain(name, service, flags, deadline, preferSystemCopy);
        if (!servers.empty()) return servers.front().name;
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Unable to find a usable DC for domain:%s, reason:%s", name.c_str(),
            e.what());
    }
    return std::string(otherwise);
}

void reportSuccess(std::string_view server) {
    LOG(logger, TRACE, "NST:reportSuccess: %s", std::string(server).c_str());
    if (!server.empty()) networkState().reportSuccess(server);
}

void reportFailure(std::string_view server) {
    LOG(logger, DEBUG, "NST:reportFailure: %s", std::string(server).c_str());
    if (!server.empty()) networkState().reportFailure(server);
}

void refresh() {
    LOG(logger, TRACE, "NST: refresh");
    const seconds live(
        Props().getTime(PN::DOMAIN_LIVE_CACHE_REFRESH, 's', defaults::DOMAIN_LIVE_CACHE_REFRESH));
    const seconds dead(Props().getTime(PN::DOMAIN_DEAD_CACHE_REFRESH, 's', 60));
    constexpr GetDCFlags FLAGS = GETDC_FLAGS_DONT_READ_CACHE | GETDC_FLAGS_IGNORE_KSET |
                                 GETDC_FLAGS_DEEP_SWEEP | GETDC_FLAGS_SPEED_SORT;
    for (const auto& [name, domain] : networkState().copyDomainMap()) {
        if (isShuttingDownSlot()()) return;
        if (monotonicNow() - domain.swept <= (domain.dead ? dead : live)) continue;
        try {
            // Each search in a silent domain takes 20 s, and reconnecting to others has to wait.
            if (getDCsForDomain(name, ServiceType::ldap, FLAGS).empty()) continue;
            for (const ServiceType service : {ServiceType::smb, ServiceType::ntp})
                getDCsForDomain(name, service, FLAGS);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Refreshing %s failed: %s", name.c_str(), e.what());
        }
    }
    networkState().purge();
}

}  // namespace zorv
