#include "base/locate/network_state.h"

#include <algorithm>
#include <chrono>
#include <ranges>

#include "base/dns/cache.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

using std::chrono::minutes;
using std::chrono::seconds;

template <class Map>
typename Map::mapped_type valueIn(const Map& map, const std::string& key) {
    const auto found = map.find(key);
    return found == map.end() ? typename Map::mapped_type() : found->second;
}

// Anybody can have domains searched by typing their names at a login prompt, and `refresh` would go
// on searching all of them.
void forgetSilentDomainsIfMany(DomainMap& domains) {
    constexpr std::ptrdiff_t MOST_SILENT = 100;
    const auto hasNeverAnswered = [](const DomainMap::value_type& domain) {
        return domain.second.dead && domain.second.forest.empty();
    };
    if (std::ranges::count_if(domains, hasNeverAnswered) >= MOST_SILENT)
        std::erase_if(domains, hasNeverAnswered);
}

long minutesSince(Clock::Monotonic time) {
    return std::chrono::floor<minutes>(monotonicNow() - time).count();
}

// Converts a monotonic time to local time as text, using the wall clock as it stands now.
std::string timeText(const std::optional<Clock::Monotonic>& time) {
    if (!time) return "";
    const auto age = std::chrono::round<seconds>(monotonicNow() - *time);
    return timeToString(wallSeconds() - age.count());
}

std::string line(const char* label, const std::string& value) {
    return VS("\t%s:\t%s\n", label, value.c_str());
}

std::string flagsText(const DCInfo& dc) {
    constexpr struct {
        DSFlag flag;
        char letter;
    } FLAGS[] = {{DS_WRITABLE, 'w'}, {DS_CLOSEST, 'c'}, {DS_TIME_SERVER, 't'},
                 {DS_KDC, 'k'},      {DS_LDAP, 'l'},    {DS_GC, 'g'}};
    std::string text;
    for (const auto& [flag, letter] : FLAGS)
        text += dc.has(flag) ? static_cast<char>(letter - 'a' + 'A') : letter;
    return text;
}

std::string textOf(const DomainState& domain) {
    return line("dc", domain.dc ? domain.dc->name : "?") +
           line("gc", domain.gc ? domain.gc->name : "?") + line("forest", domain.forest) +
           line("state", domain.dead ? "dead" : "alive") +
           VS("\tswept:\t%ld mins ago\n\n", minutesSince(domain.swept));
}

std::string textOf(const DCInfo& dc) {
    std::string text = VS("\tpinged:\t%ld mins ago\n", minutesSince(dc.pinged));
    if (!dc.up) return text + line("state", "down");
    const std::string blocked = blockedServicesText(dc);
    return text + line("state", "up") + VS("\tping:\t%f secs\n", dc.ping.count()) +
           line("forest", dc.forest) + line("nbhost", dc.nbHost) + line("site", dc.site) +
           line("flags", flagsText(dc)) +
           line("Blocked Services", blocked.empty() ? " None" : blocked) + "\n";
}

std::string textOf(const DCStat& stat) {
    return line("Last Success", timeText(stat.lastSuccess)) +
           line("Last Failure", timeText(stat.lastFailure)) +
           line("Successes", std::to_string(stat.successes)) +
           line("Failures", std::to_string(stat.failures));
}

}  // namespace

NetworkState& networkState() {
    static NetworkState& only = *new NetworkState;
    return only;
}

DCInfoPtr NetworkState::findDC(std::string_view name) const {
    const std::string key = lower(name);
    const std::lock_guard hold(m_mutex);
    return valueIn(m_dcMap, key);
}

void NetworkState::UpdateDCInfo(DCInfoPtr dc) {
    LOG(logger, TRACE, "NST: cache update %s", dc->name.c_str());
    const std::lock_guard hold(m_mutex);
    m_dcMap[dc->name] = std::move(dc);
}

void NetworkState::reportSuccess(std::string_view dc) {
    const std::string key = lower(dc);
    const std::lock_guard hold(m_mutex);
    DCStat& stat = m_dcStatMap[key];
    ++stat.successes;
    stat.lastSuccess = monotonicNow();
}

void NetworkState::reportFailure(std::string_view dc) {
    const std::string key = lower(dc);
    const std::lock_guard hold(m_mutex);
    DCStat& stat = m_dcStatMap[key];
    ++stat.failures;
    stat.lastFailure = monotonicNow();
    const auto known = m_dcMap.find(key);
    if (known == m_dcMap.end() || !known->second->up) return;
    const auto dead = std::make_shared<DCInfo>(*known->second);
    dead->up = false;
    const auto now = monotonicNow();
    // One that hangs answers pings, and takes up to half a minute to fail.
    if (now - dead->pinged < minutes(1)) dead->restsUntil = now + minutes(1);
    // It counts as dead from now on, however long ago it answered.
    dead->pinged = now;
    known->second = dead;
}

DCStat NetworkState::getDCStat(std::string_view dc) const {
    const std::string key = lower(dc);
    const std::lock_guard hold(m_mutex);
    return valueIn(m_dcStatMap, key);
}

const std::string& NetworkState::forestOf(const std::string& domain) const {
    const auto known = m_domainMap.find(domain);
    return known == m_domainMap.end() || known->second.forest.empty() ? domain
                                                                      : known->second.forest;
}

SiteMapEntry NetworkState::getSiteMapEntry(std::string_view domain) const {
    const std::string key = lower(domain);
    const std::lock_guard hold(m_mutex);
    return valueIn(m_siteMap, forestOf(key));
}

void NetworkState::setSiteMapEntry(std::string_view forest, SiteMapEntry sites) {
    const std::string key = lower(forest);
    const std::lock_guard hold(m_mutex);
    m_siteMap[key] = std::move(sites);
}

void NetworkState::saveDCs(std::string_view domain, const std::vector<DCInfoPtr>& dcs, bool deep) {
    const std::string key = lower(domain);
    const std::lock_guard hold(m_mutex);
    if (!m_domainMap.contains(key)) forgetSilentDomainsIfMany(m_domainMap);
    DomainState& known = m_domainMap[key];
    known.dead = dcs.empty();
    if (deep) known.swept = monotonicNow();
    // Go backwards, so that the best controller, which comes first, is the one that stays.
    for (const DCInfoPtr& dc : dcs | std::views::reverse) {
        if (dc->has(DS_KDC)) known.dc = dc;
        if (dc->has(DS_GC)) known.gc = dc;
        known.forest = dc->forest;
    }
}

DomainMap NetworkState::copyDomainMap() const {
    const std::lock_guard hold(m_mutex);
    return m_domainMap;
}

void NetworkState::flush() {
    LOG(logger, DEBUG, "NetworkState::flush");
    {
        const std::lock_guard hold(m_mutex);
        m_dcMap.clear();
        m_domainMap.clear();
    }
    dnsCache().flush();
}

void NetworkState::flushDC(std::string_view dc) {
    LOG(logger, DEBUG, "NetworkState::flushDC: %s", std::string(dc).c_str());
    flush();
}

void NetworkState::purge() {
    const seconds lifetime(
        Props().getTime(PN::DOMAIN_LIVE_CACHE_REFRESH, 's', defaults::DOMAIN_LIVE_CACHE_REFRESH));
    const auto now = monotonicNow();
    const std::lock_guard hold(m_mutex);
    std::erase_if(m_dcMap, [&](const auto& dc) { return now - dc.second->pinged > lifetime; });
}

std::string NetworkState::dumpNetworkState() const {
    const std::lock_guard hold(m_mutex);
    std::string text = "===============Network State===================\nSite Map\n";
    for (const auto& [forest, sites] : m_siteMap)
        text += VS(" %s=>PreferredSite:%s, SubnetSite:%s, NextClosestSite:%s\n", forest.c_str(),
                   sites.PreferredSite.c_str(), sites.SubnetSite.c_str(),
                   sites.NextClosestSite.c_str());
    text += "Domain Map\n";
    for (const auto& [name, domain] : m_domainMap) text += " " + name + "\n" + textOf(domain);
    text += "Domain Controllers\n";
    for (const auto& [name, dc] : m_dcMap)
        text += " " + name + " (" + dc->address + ")\n" + textOf(*dc);
    text += "\n===============DC Statistics===================\n";
    for (const auto& [name, stat] : m_dcStatMap) text += " " + name + "\n" + textOf(stat);
    return text;
}

}  // namespace zorv
