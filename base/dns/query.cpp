#include "base/dns/query.h"

#include <arpa/inet.h>

#include <optional>

#include "base/dns/cache.h"
#include "base/dns/route_check.h"
#include "base/dns/servers.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

bool isFound(const HostentPtr& host) { return hasAddresses(host); }
bool isFound(const SrvRecordsPtr& services) { return services && !services->empty(); }

// Asks the current server over UDP, and over TCP when that brought no complete answer. Returns
// nothing when neither a positive nor a negative answer came before the deadline.
template <class Answer, class Ask>
std::optional<Answer> askServer(DnsServers& servers, Deadline deadline, Ask ask) {
    for (const DnsTransport transport : {DnsTransport::udp, DnsTransport::tcp}) {
        NSLooker looker = servers.makeLooker(transport);
        Answer answer;
        try {
            answer = ask(looker, deadline);
        } catch (const ZORVException&) {
            // A name that can't be encoded doesn't exist.
            if (looker.status() == NSLooker::UNUSABLE_NAME) {
                servers.finish();
                return nullptr;
            }
        }
        servers.recordResult(looker);
        const int status = looker.status();
        if (status == NSLooker::NO_ERROR || status == NSLooker::NO_SUCH_NAME) return answer;
        if (status > 0 || deadline.hasPassed()) break;
    }
    return std::nullopt;
}

template <class Answer>
struct Result {
    Answer answer;
    // The answer is negative, and a server that might know better could not be asked.
    bool isDoubtful = false;
};

// Asks one server after the other until one has the records. With `all`, a negative answer stands
// only when no other server knows better; otherwise the first negative answer stands.
template <class Answer, class Ask>
Result<Answer> askServers(std::string_view name, bool all, Deadline deadline, Ask ask) {
    const std::string failure = VS("No DNS server could tell about %s", std::string(name).c_str());
    for (const bool swept : {false, true}) {
        DnsServers servers(deadline);
        std::optional<Answer> negative;
        bool anyFailed = false;
        while (!deadline.hasPassed() && servers.next()) {
            // With a negative answer in hand, one share of the time is left over for the caller.
            const Deadline share = servers.shareOfTime(negative ? 1 : 0);
            const std::optional<Answer> answer = askServer<Answer>(servers, share, ask);
            anyFailed = anyFailed || !answer;
            if (!answer) continue;
            if (isFound(*answer)) return {*answer};
            if (!negative || !*negative) negative = answer;
            if (!all) break;
        }
        if (negative) return {*negative, anyFailed || servers.anySkipped() || deadline.hasPassed()};
        if (deadline.hasPassed()) throw TimeoutException("timeout during DNS lookup", 0);
        if (servers.anyAlive()) throw TryAgainException(failure, NSLooker::SERVER_FAILURE);
        // All servers that were alive have fallen silent. A sweep may find another one.
        if (!swept) sweep(SweepDepth::deep, deadline);
    }
    throw DNSUnavailableException(failure);
}

bool asksAllServers() { return Props().getBool(PN::DNS_QUERY_ALL_SERVERS, true); }

// Applies the route check, caches the host and returns it. A record that came from the cache keeps
// its time of expiry.
HostentPtr storeHostRecord(std::string_view name, DnsCache::Record record, RouteCheck routeCheck,
                           Deadline deadline) {
    if (routeCheck == RouteCheck::yes) record.host = preferReachable(record.host, deadline);
    // A route check that the deadline cut short has to be repeated.
    record.routeCheck = deadline.hasPassed() ? RouteCheck::no : routeCheck;
    dnsCache().write(DnsCache::Kind::host, name, record);
    return record.host;
}

}  // namespace

bool isIPv4Address(std::string_view text) {
    in_addr address;
    return inet_pton(AF_INET, std::string(text).c_str(), &address) == 1;
}

HostentPtr queryHost(std::string_view name, RouteCheck routeCheck, Deadline deadline,
                     CacheUse cache) {
    // An IPv6 address is no name.
    if (name.empty() || name.find(':') != std::string_view::npos) return nullptr;
    if (isIPv4Address(name))
        return std::make_shared<const Hostent>(Hostent{std::string(name), {}, {std::string(name)}});
    if (cache == CacheUse::read) {
        if (const auto known = dnsCache().read(DnsCache::Kind::host, name)) {
            if (routeCheck <= known->routeCheck) return known->host;
            return storeHostRecord(name, *known, routeCheck, deadline);
        }
    }
    const auto [host, isDoubtful] = askServers<HostentPtr>(
        name, asksAllServers(), deadline,
        [&](NSLooker& looker, Deadline share) { return looker.lookup(name, true, share); });
    return storeHostRecord(name, {.host = host, .isDoubtful = isDoubtful}, routeCheck, deadline);
}

HostentPtr queryPtr(std::string_view address, Deadline deadline, CacheUse cache) {
    if (!isIPv4Address(address)) return nullptr;
    if (cache == CacheUse::read)
        if (const auto known = dnsCache().read(DnsCache::Kind::address, address))
            return known->host;
    const auto [host, isDoubtful] = askServers<HostentPtr>(
        address, false, deadline,
        [&](NSLooker& looker, Deadline share) { return looker.lookupPtr(address, true, share); });
    dnsCache().write(DnsCache::Kind::address, address, {.host = host, .isDoubtful = isDoubtful});
    return host;
}

SrvRecordsPtr querySrvRecords(std::string_view name, Deadline deadline, CacheUse cache) {
    if (name.empty()) return nullptr;
    if (cache == CacheUse::read)
        if (const auto known = dnsCache().read(DnsCache::Kind::service, name))
            return known->services;
    const auto [services, isDoubtful] = askServers<SrvRecordsPtr>(
        name, asksAllServers(), deadline, [&](NSLooker& looker, Deadline share) -> SrvRecordsPtr {
            SrvRecords found = looker.lookupSrv(name, true, share);
            if (looker.status() == NSLooker::NO_SUCH_NAME) return nullptr;
            return std::make_shared<const SrvRecords>(std::move(found));
        });
    if (services) {
        for (const SrvRecord& service : *services) {
            if (service.addresses.empty()) continue;
            const Hostent host{service.target, {}, service.addresses};
            dnsCache().write(DnsCache::Kind::host, service.target,
                             {std::make_shared<const Hostent>(host), nullptr, RouteCheck::no});
        }
    }
    dnsCache().write(DnsCache::Kind::service, name,
                     {.services = services, .isDoubtful = isDoubtful});
    return services;
}

}  // namespace zorv
