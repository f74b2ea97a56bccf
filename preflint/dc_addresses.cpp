#include "preflint/dc_addresses.h"

#include <chrono>
#include <optional>

#include "base/dns/lookup.h"
#include "base/foundation/exception.h"
#include "preflint/diagnostics.h"
#include "preflint/dns_checks.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

using Addresses = std::vector<std::string>;

// Asks `server`, which the diagnostics call `whom`, for the addresses of `name`. Returns nothing
// when the query fails or the name does not exist.
std::optional<Addresses> askDns(NSLooker& server, const std::string& name,
                                const std::string& whom) {
    spinnerStep();
    std::string reason;
    try {
        if (const HostentPtr host = server.lookup(name, true)) return host->addresses;
        reason = server.status() == NSLooker::NO_SUCH_NAME
                     ? "no such name"
                     : "response code " + std::to_string(server.status());
    } catch (const std::exception& e) {
        reason = e.what();
    }
    diagLine("error during lookup %s via %s\n", reason.c_str(), whom.c_str());
    return std::nullopt;
}

Addresses findInDns(const std::string& name) {
    const PrecheckSettings& run = settings();
    if (!run.dnsUdpLooker) return {};
    const auto addresses = askDns(*run.dnsUdpLooker, name, "preferred DNS server");
    if (addresses && !addresses->empty()) return *addresses;
    if (addresses) diagLine("DC lookup failed via preferred DNS server\n");
    const bool isSilent = run.dnsUdpLooker->status() == NSLooker::TIMED_OUT;
    for (const DnsServerRecord& server : run.backupDnsServers) {
        const auto looker = lookerAt(server, DnsTransport::udp);
        const auto found = askDns(*looker, name, "candidate DNS server " + server.address);
        if (!found) continue;
        // A server that merely lacks this name stays preferred: the other one may not know the
        // domain, and invent addresses below it.
        if (isSilent) useDnsServer(server);
        return *found;
    }
    return {};
}

// Looks `name` up in /etc/hosts and DNS, as the test SRVOPT does for the server of -s.
Addresses findByAnyMeans(const std::string& name) {
    constexpr std::chrono::seconds TIMEOUT{10};
    try {
        const HostentPtr host =
            IntegratedLookup(name, LookupBy::name, RouteCheck::no, Deadline::after(TIMEOUT));
        if (host) return host->addresses;
    } catch (const ZORVException& e) {
        diagLine("error during lookup %s\n", e.what());
    }
    return {};
}

}  // namespace

std::string resolveDcAddresses(DcRecord& dc) {
    KeptDiagnostics diagnostics;
    dc.addresses = findInDns(dc.hostName);
    if (dc.addresses.empty()) dc.addresses = findByAnyMeans(dc.hostName);
    return diagnostics.take();
}

void reportDcAddresses(DcRecord& dc, const std::string& diagnostics) {
    Test test("DADIR", "DNS lookup of DC " + dc.hostName);
    tellAgain(diagnostics);
    if (!dc.addresses.empty()) return;
    test.warn();
    test.comment("Cannot resolve the IP address for %s.", dc.hostName.c_str());
    diagLine("dns lookup failed\n");
    dc.status = DcStatus::Unusable;
}

}  // namespace preflint
