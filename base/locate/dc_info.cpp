#include "base/locate/dc_info.h"

#include "base/dns/lookup.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/text.h"
#include "base/ldap/site_info.h"
#include "base/locate/network_state.h"
#include "base/locate/probes.h"
#include "base/locate/slots.h"
#include "base/locate/sniffing.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

using std::chrono::nanoseconds;
using std::chrono::seconds;

nanoseconds configuredTimeout() {
    return Props().getTimeout(PN::QUORAD_UDP_TIMEOUT, defaults::QUORAD_UDP_TIMEOUT);
}

// Posts a new sniff to the background queue. Returns false when this program has no such queue.
bool renewLater(const DCInfo& dc) {
    const auto renew = [name = dc.name, domain = dc.domain] {
        LOG(logger, DEBUG, "Async netstate reload for %s", name.c_str());
        SniffDC(name, domain, configuredTimeout(), Deadline::never(), ServiceType::ldap);
    };
    return postEvent("netStateQuery:" + dc.name, seconds(0), renew, true, false, "bg-MAIN");
}

void fill(DCInfo& dc, const SiteInfo& answer) {
    dc.domain = lower(answer.domain);
    dc.forest = lower(answer.forest);
    dc.nbDomain = lower(answer.nbDomain);
    dc.nbHost = lower(answer.nbHostName);
    dc.site = answer.siteName1;
    dc.clientSite = answer.siteName2;
    dc.nextClosestSite = answer.nextClosestSite;
    dc.flags = answer.flags;
}

// "example.com" for "eu.sales.example.com".
std::string lastTwoLabels(const std::string& domain) {
    const size_t last = domain.rfind('.');
    if (last == std::string::npos || last == 0) return domain;
    const size_t before = domain.rfind('.', last - 1);
    return before == std::string::npos ? domain : domain.substr(before + 1);
}

// Fills the record of a KDC that doesn't answer the LDAP ping.
void fillKdcInfo(DCInfo& dc, const std::string& domain, std::string forest) {
    constexpr seconds UNKNOWN{10};
    dc.ping = UNKNOWN;
    dc.domain = domain;
    dc.forest = std::move(forest);
    dc.nbDomain = upper(domain);
    dc.nbHost = upper(substringBefore(dc.name, "." + domain));
    dc.flags = DS_KDC;
}

}  // namespace

DCInfo pingDC(std::string_view name, std::string_view domain, nanoseconds timeout,
              Deadline deadline) {
    const std::string asked = lower(domain);
    DCInfo dc{.name = lower(name), .pinged = monotonicNow(), .domain = asked};
    // No route check: the pings below show which address can be reached.
    const HostentPtr host = IntegratedLookup(dc.name, LookupBy::name, RouteCheck::no, deadline);
    if (!hasAddresses(host)) {
        LOG(logger, DEBUG, "DC %s can not be resolved", dc.name.c_str());
        return dc;
    }
    if (isMitRealmSlot()(asked)) {
        LOG(logger, DEBUG, "MIT KDC: %s", dc.name.c_str());
        fillKdcInfo(dc, asked, asked);
        dc.address = host->addresses.front();
        dc.up = true;
        return dc;
    }
    for (const std::string& address : host->addresses) {
        const auto start = monotonicNow();
        const auto answer = loadSiteInfoForDC({}, address, deadline.within(timeout));
        const std::chrono::duration<double> elapsed = monotonicNow() - start;
        LOG(logger, DEBUG, "DC %s(%s) answered in %f secs: %s", dc.name.c_str(), address.c_str(),
            elapsed.count(), answer ? "Success" : "Fail");
        if (answer) {
            fill(dc, *answer);
            dc.ping = elapsed;
        } else if (isOutBoundTrustSlot()(asked)) {
            LOG(logger, DEBUG, "Outbound Trust: %s", dc.name.c_str());
            fillKdcInfo(dc, asked,
                        Props().getProperty(PN::QUORAD_SITEINFO_FOREST, lastTwoLabels(asked)));
        } else {
            continue;
        }
        dc.address = address;
        dc.untriedServices = ALL_SERVICES;
        dc.up = true;
        break;
    }
    return dc;
}

DCInfoPtr completeDCInfo(DCInfo dc, std::optional<ServiceType> purpose, Deadline deadline) {
    if (dc.up && !isMitRealmSlot()(dc.domain)) ProbePorts(dc, purpose, deadline);
    const auto record = std::make_shared<const DCInfo>(std::move(dc));
    // A sniff that the deadline cut short says nothing about the controller.
    if (!deadline.hasPassed()) networkState().UpdateDCInfo(record);
    return record;
}

std::string whereToFind(std::string_view name) {
    const DCInfoPtr dc = getDCInfo(name, Sniff::never);
    return dc && dc->up ? dc->address : std::string(name);
}

DCInfoPtr SniffDC(std::string_view name, std::string_view domain, nanoseconds pingTimeout,
                  Deadline deadline, std::optional<ServiceType> purpose) {
    return completeDCInfo(pingDC(name, domain, pingTimeout, deadline), purpose, deadline);
}

DCInfoPtr getDCInfo(std::string_view name, Sniff sniff, Deadline deadline) {
    LOG(logger, TRACE, "NST: getDCInfo: %s (sync=%d)", std::string(name).c_str(),
        sniff == Sniff::ifNeeded);
    const DCInfoPtr known = networkState().findDC(name);
    if (sniff == Sniff::never || (known && known->up)) return known;
    return SniffDC(name, known ? known->domain : std::string(), configuredTimeout(), deadline,
                   ServiceType::ldap);
}

DCInfoPtr internalGetDCInfo(std::string_view name) {
    const DCInfoPtr known = networkState().findDC(name);
    if (!known) return nullptr;
    const seconds lifetime(known->up ? Props().getTime(PN::DC_LIVE_CACHE_REFRESH, 's', 3600)
                                     : Props().getTime(PN::DC_DEAD_CACHE_REFRESH, 's', 60));
    if (monotonicNow() - known->pinged <= lifetime) return known;
    LOG(logger, TRACE, "NST: cache hit expired");
    return renewLater(*known) ? known : nullptr;
}

std::string blockedServicesText(const DCInfo& dc) {
    std::string text;
    for (const Service& service : SERVICES)
        if (dc.isBlocked(service.type)) text += std::string(" ") + service.label;
    return text;
}

std::string HostPortNamesToIPAddrs(std::string_view names) {
    std::vector<std::string> addresses;
    for (const std::string& item : tokenize(names, " ")) {
        const std::string host = substringBefore(item, ":");
        if (isIPv4Address(host)) return std::string(names);
        const DCInfoPtr dc = internalGetDCInfo(host);
        if (dc && dc->up) addresses.push_back(dc->address + item.substr(host.size()));
    }
    return joinStrings(addresses, " ");
}

}  // namespace zorv
