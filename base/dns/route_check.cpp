/*
 * Narrows a host with several addresses to the first one that accepts a connection.
 * preferReachable() takes the ports from portBatches() and tries each address with one batch after
 * the other through acceptsConnections(), stopping at the first success. The given host is shared
 * and const, so the narrowed result is a new object.
 */
#include "base/dns/route_check.h"

#include <algorithm>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/connectutil.h"

namespace zorv {

namespace {

LogCategory logger("dns.resolver");

using Ports = std::vector<int>;

// The ports to try, in batches. The ports of one batch are tried at the same time.
std::vector<Ports> portBatches() {
    // Without the lower bound, a limit of 0 would never equal a batch's size, and all ports would
    // land in one batch.
    const size_t most = std::max(1U, Props().getUInt(PN::DNS_ROUTE_CHECK_PORT_MAX, 10));
    const ValueListPtr texts = Props().getValueList(PN::DNS_ROUTE_CHECK_PORT, "88 445 135");
    std::vector<Ports> batches;
    for (const std::string& text : *texts) {
        const auto port = parseNumber<uint16_t>(text);
        if (!port || *port == 0) continue;
        // With a limit of 2, the ports 88, 445 and 135 become the batches {88, 445} and {135}.
        if (batches.empty() || batches.back().size() == most) batches.emplace_back();
        batches.back().push_back(*port);
    }
    return batches;
}

bool acceptsConnections(const std::string& address, const Ports& ports, Deadline deadline) {
    const int error = CheckIPAliveWithTimeout(address, ports, deadline);
    if (error == 0) return true;
    std::vector<std::string> texts;
    for (const int port : ports) texts.push_back(std::to_string(port));
    LOG(logger, DEBUG, "RouteCheck: Can't ping %s with ports %s, retCode=%d: %s", address.c_str(),
        joinComma(texts).c_str(), error, safeStrerror(error).c_str());
    return false;
}

}  // namespace

HostentPtr preferReachable(HostentPtr host, Deadline deadline) {
    // With fewer than two addresses there is nothing to choose, so no time is spent on
    // connections.
    if (!host || host->addresses.size() < 2) return host;
    const std::vector<Ports> batches = portBatches();
    if (batches.empty()) return host;
    // All addresses share one time-out, so that the look-up takes no longer for a host with many.
    const std::chrono::milliseconds timeout =
        Props().getTimeout(PN::QUORAD_TCP_CONNECT_TIMEOUT, defaults::QUORAD_TCP_CONNECT_TIMEOUT);
    // Neither factor can be 0 after the returns above. With 6000 ms, 3 addresses and 2 batches,
    // each attempt gets 1000 ms.
    const auto share = timeout / (host->addresses.size() * batches.size());
    for (const std::string& address : host->addresses) {
        for (const Ports& ports : batches) {
            if (!acceptsConnections(address, ports, deadline.within(share))) continue;
            return std::make_shared<const Hostent>(Hostent{host->name, host->aliases, {address}});
        }
    }
    return host;
}

}  // namespace zorv
