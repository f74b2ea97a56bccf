/*
 * Keeps DNS answers in one map guarded by a mutex, under keys made of a kind letter and the name
 * in lower case. `read` returns a record that is still good, or an expired one after `renewLater`
 * has posted its renewal; otherwise it returns nothing and the caller has to ask. The posted task
 * runs `renew`, which queries past the cache and drops the record if that left it expired. No
 * query and no posting happens under the lock.
 */
#include "base/dns/cache.h"

#include <algorithm>

#include "base/dns/servers.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("dns.resolver");

// A host needs some hundred names. The limit keeps a flood of look-ups from filling its memory.
constexpr size_t MAX_RECORDS = 10000;
constexpr std::chrono::seconds DOUBTFUL_LIFETIME{5};

// The older key's value is the default for the other key, and 300 seconds apply when neither is
// set. It is read anew for each record written, so a changed setting leaves the expiry of stored
// records alone.
std::chrono::seconds cacheTimeout() {
    const int64_t older = Props().getTime(PN::QUORAD_DNS_CACHE_TIMEOUT, 's', 300);
    return std::chrono::seconds(Props().getTime(PN::DNS_CACHE_TIMEOUT, 's', older));
}

// For Kind::host and "A.Test" the key is "Ha.test". The letter keeps the answers to different
// questions about one name apart.
std::string keyOf(DnsCache::Kind kind, std::string_view name) {
    return static_cast<char>(kind) + lower(name);
}

// A host without addresses and an empty service list are negative too, and so is a record with
// neither.
bool isNegative(const DnsCache::Record& record) {
    return !hasAddresses(record.host) && !(record.services && !record.services->empty());
}

std::string textOf(const Hostent& host) {
    std::string text = host.name + " " + joinStrings(host.addresses, ":");
    if (!host.aliases.empty()) text += " " + joinStrings(host.aliases, ":");
    return text;
}

// An item reads target, port, weight, priority, for instance "two.test:389:100:0".
std::string textOf(const SrvRecords& services) {
    std::vector<std::string> items;
    for (const SrvRecord& service : services)
        items.push_back(VS("%s:%u:%u:%u", service.target.c_str(), service.port, service.weight,
                           service.priority));
    return joinStrings(items, " ");
}

std::string textOf(const DnsCache::Record& record) {
    if (record.host) return textOf(*record.host);
    return record.services ? textOf(*record.services) : "";
}

void renew(DnsCache::Kind kind, const std::string& name, RouteCheck routeCheck) {
    // The expired record stays, so `read` can go on giving it while DNS is down. A later `read`
    // posts the next attempt.
    if (!isDnsUp()) {
        LOG(logger, DEBUG, "Skipping Async cache reload because DNS is down");
        return;
    }
    // The renewal was posted again while an earlier one was running.
    if (dnsCache().isFresh(kind, name)) {
        LOG(logger, DEBUG, "skipping reload - cache already refreshed");
        return;
    }
    LOG(logger, DEBUG, "Async cache reload for %c%s", static_cast<char>(kind), name.c_str());
    try {
        switch (kind) {
            case DnsCache::Kind::host:
                // The expired record is still in the map, and `read` would hand it out again, so
                // the queries here must bypass the cache.
                queryHost(name, routeCheck, Deadline::never(), CacheUse::bypass);
                break;
            case DnsCache::Kind::address:
                queryPtr(name, Deadline::never(), CacheUse::bypass);
                break;
            case DnsCache::Kind::service:
                querySrvRecords(name, Deadline::never(), CacheUse::bypass);
                break;
        }
        // With `dns.cache.negative` off, "no such name" has not replaced the expired record.
        if (!dnsCache().isFresh(kind, name)) dnsCache().erase(kind, name);
    } catch (const TryAgainException&) {
        // Many servers fail on a short name, whose record came from a search domain. Without the
        // record, the next look-up tries the search domains again.
        dnsCache().erase(kind, name);
    }
}

// Posts the renewal to the background queue. Returns false when this program has no such queue.
bool renewLater(DnsCache::Kind kind, std::string_view name, RouteCheck routeCheck) {
    constexpr const char* QUEUE = "bg-MAIN";
    // The task runs after the caller has returned, so it owns a copy of the name instead of the
    // view.
    const bool posted = postEvent(
        "dnsCacheQuery:" + keyOf(kind, name), std::chrono::seconds(0),
        [kind, name = std::string(name), routeCheck] { renew(kind, name, routeCheck); }, true,
        false, QUEUE);
    // While the program ends the queue takes nothing, and an old answer is good enough.
    return posted || getTimeQueue(QUEUE);
}

}  // namespace

DnsCache& dnsCache() {
    // The object is never destroyed, so look-ups made while static objects are torn down still
    // find a usable map and mutex.
    static DnsCache& only = *new DnsCache;
    return only;
}

std::optional<DnsCache::Record> DnsCache::read(Kind kind, std::string_view name) {
    const std::string key = keyOf(kind, name);
    std::optional<Record> found;
    {
        const std::lock_guard hold(m_mutex);
        const auto record = m_records.find(key);
        // Copied under the lock, because another thread may replace or erase the record once it is
        // released.
        if (record != m_records.end()) found = record->second;
        // An expired record counts as a hit, even if the caller is then told to ask.
        ++(found ? m_counters.hits : m_counters.misses);
    }
    LOG(logger, TRACE, "DNS cache %s %s: %s", found ? "hit" : "miss", key.c_str(),
        found ? textOf(*found).c_str() : "");
    if (!found || found->expires >= monotonicNow()) return found;
    // A doubtful answer is never given once expired: after 6 seconds the caller asks again.
    // Without a background queue the same holds for other records.
    return !found->isDoubtful && renewLater(kind, name, found->routeCheck) ? found : std::nullopt;
}

void DnsCache::write(Kind kind, std::string_view name, Record record) {
    // An earlier record of the same name survives this return, which is why `renew` erases it
    // itself.
    if (isNegative(record) && !Props().getBool(PN::DNS_CACHE_NEGATIVE, true)) {
        LOG(logger, TRACE,
            "DNS refused to write cache for %s:\"\" . Cause: Negative DNS caching disabled in "
            "velmorix.conf.",
            std::string(name).c_str());
        return;
    }
    std::string key = keyOf(kind, name);
    LOG(logger, TRACE, "DNS write cache %s: %s", key.c_str(), textOf(record).c_str());
    // With a timeout of 300 seconds a doubtful record gets 5, with a timeout of 3 it gets 3.
    const std::chrono::seconds lifetime =
        record.isDoubtful ? std::min(cacheTimeout(), DOUBTFUL_LIFETIME) : cacheTimeout();
    if (!record.expires) record.expires = monotonicNow() + lifetime;
    const std::lock_guard hold(m_mutex);
    // A full map is emptied at once, with no search for the oldest records. The write that finds
    // 10000 records leaves just its own.
    if (m_records.size() >= MAX_RECORDS) m_records.clear();
    m_records[std::move(key)] = std::move(record);
}

// Unlike `read`, this changes no counter and posts no renewal, so `renew` can call it freely.
bool DnsCache::isFresh(Kind kind, std::string_view name) const {
    const std::string key = keyOf(kind, name);
    const std::lock_guard hold(m_mutex);
    const auto record = m_records.find(key);
    return record != m_records.end() && record->second.expires >= monotonicNow();
}

void DnsCache::erase(Kind kind, std::string_view name) {
    const std::string key = keyOf(kind, name);
    const std::lock_guard hold(m_mutex);
    m_records.erase(key);
}

void DnsCache::flush() {
    {
        const std::lock_guard hold(m_mutex);
        m_records.clear();
    }
    LOG(logger, DEBUG, "DNS cache flushed");
}

DnsCache::Counters DnsCache::counters() const {
    const std::lock_guard hold(m_mutex);
    return m_counters;
}

// The map is sorted by key, so hosts come before addresses and those before services.
void DnsCache::dumpCache(std::string& text) const {
    const std::lock_guard hold(m_mutex);
    text += "=======DNS Cache contents==========\n";
    for (const auto& [key, record] : m_records) text += " " + key + "=>" + textOf(record) + "\n";
}

}  // namespace zorv
