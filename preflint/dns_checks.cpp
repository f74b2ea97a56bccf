/*
 * Probes each configured DNS server over UDP and TCP, rates it from the answers, and picks the one
 * that later look-ups use. Probing fills the shared server table, judging adds the verdicts, and
 * choosing stores lookers and backups in the settings. The order matters: verdicts are meaningless
 * before the probes, and a server can be chosen only after the verdicts. The table stays available
 * for later checks and comments.
 */
#include "preflint/dns_checks.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/dns/lookup.h"
#include "base/dns/resolv_conf.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "preflint/diagnostics.h"
#include "preflint/settings.h"

namespace preflint {
namespace {

using namespace std::chrono_literals;

constexpr int UDP_PROBES = 5;
// Follows each failed UDP probe, so a server that answers none of the five costs five seconds of
// pauses on top of the time the probes take.
constexpr auto PAUSE_AFTER_FAILURE = 1s;
constexpr auto NAME_TIMEOUT = 2s;

std::vector<std::string> configuredServers() {
    std::vector<std::string> servers = *Props().getValueList(PN::DNS_SERVERS);
    // The configured property wins; the system's resolver configuration is read only when that
    // list is empty.
    return servers.empty() ? GenericDNSConfig::readConfig() : servers;
}

// Asks the server at `address` for its own name. Returns an empty name when that fails.
std::string nameOfServer(const std::string& address) {
    try {
        const HostentPtr host =
            NSLooker(address, NAME_TIMEOUT, DnsTransport::udp).lookupPtr(address, true);
        // A missing record and a failed look-up both end as an empty name, because the name is
        // only used for display.
        return host ? host->name : "";
    } catch (const std::exception&) {
        return {};
    }
}

using ProbeFunction = ProbeOutcome (*)(const std::string& server, const std::string& name);

// Runs one probe for the settings' domain and measures it by the clock. The time is recorded for
// failures too, but `judge` looks at it only for answered probes.
DnsServerRecord::Probe timedProbe(ProbeFunction probe, const char* protocol,
                                  const std::string& server) {
    spinnerStep();
    const double start = nowSeconds();
    const ProbeOutcome outcome = probe(server, settings().domain);
    const double elapsed = nowSeconds() - start;
    spinnerStep();
    if (outcome == ProbeOutcome::answered)
        diagLine("%s OK, response time = %.4f\n", protocol, elapsed);
    else
        diagLine("%s probe failed: %s\n", protocol,
                 outcome == ProbeOutcome::timedOut ? "timeout" : "rejected");
    return {outcome, elapsed};
}

void probeDnsServer(const std::string& address) {
    Test test("DNSPROBE", "Probe DNS server " + address);
    spinnerStep();
    const Indentation deeper;
    // The subscript creates the record at the first visit. An address that is configured twice
    // shares one record, whose `udpResults` then holds ten entries, all of which count for the
    // verdict.
    DnsServerRecord& server = dnsServerTable()[address];
    server.address = address;
    diagLine("%s", address.c_str());
    if (const std::string name = nameOfServer(address); !name.empty()) server.ptrName = name;
    // Completes the line begun with the address. Without a name, the empty string adds just the
    // line end.
    diagMore(server.ptrName.empty() ? "%s\n" : " (%s)\n", server.ptrName.c_str());
    spinnerStep();

    const Indentation evenDeeper;
    bool answersUdp = false;
    // All five probes are made even after an answer, since `judge` needs to see whether the server
    // is reliably quick and not just alive.
    for (int i = 0; i < UDP_PROBES; ++i) {
        server.udpResults.push_back(timedProbe(probeDnsUdp, "UDP", address));
        if (server.udpResults.back().outcome == ProbeOutcome::answered)
            answersUdp = true;
        else
            std::this_thread::sleep_for(PAUSE_AFTER_FAILURE);
    }
    server.tcpResult = timedProbe(probeDnsTcp, "TCP", address);
    // One UDP answer out of five is enough to avoid this warning. The TCP warning is given only to
    // servers that answer UDP, so a silent server isn't reported twice.
    if (!answersUdp) {
        test.warn({"This DNS server does not respond to requests. This is a serious problem"});
        // A colon occurs in IPv6 addresses but not in dotted IPv4 ones.
        if (address.find(':') != address.npos)
            test.addComments({"It has an IPv6 address, and only IPv4 is supported."});
    } else if (server.tcpResult.outcome != ProbeOutcome::answered) {
        test.warn({"This DNS server does not appear to respond to TCP",
                   "requests. This is OK for small domains but will cause",
                   "problems otherwise. Note that the VMware NAT service",
                   "does not support TCP - this is normal."});
    }
}

void probeDnsServers() {
    diagLine("Inspecting DNS configuration \n");
    const Indentation deeper;
    const std::vector<std::string> servers = configuredServers();
    diagLine("Configured DNS servers are: -\n");
    for (const std::string& server : servers) probeDnsServer(server);
}

void judge(DnsServerRecord& server) {
    const auto answered = [](const DnsServerRecord::Probe& probe) {
        return probe.outcome == ProbeOutcome::answered;
    };
    const auto isQuick = [&](const DnsServerRecord::Probe& probe) {
        return answered(probe) && probe.seconds <= settings().dnsMargin;
    };
    // Kept apart from the verdict, because a server without TCP is marginal at best but can still
    // be used over UDP.
    server.tcpDead = !answered(server.tcpResult);
    // This comes first: a server that answers TCP but no UDP probe is dead. An empty result list
    // would also count as dead.
    if (std::ranges::none_of(server.udpResults, answered))
        server.verdict = DnsVerdict::dead;
    else if (isQuick(server.tcpResult) && std::ranges::all_of(server.udpResults, isQuick))
        server.verdict = DnsVerdict::good;
    else
        server.verdict = DnsVerdict::marginal;
}

// Returns copies in the order of the table's keys, which is the text order of the addresses and
// not the order of the configuration.
std::vector<DnsServerRecord> serversOf(DnsVerdict verdict) {
    std::vector<DnsServerRecord> servers;
    for (const auto& [address, server] : dnsServerTable())
        if (server.verdict == verdict) servers.push_back(server);
    return servers;
}

// Uses the first of `servers` for later look-ups, and keeps the others as backups.
void chooseDnsServer(std::vector<DnsServerRecord> servers) {
    // The list must not be empty. The server is put to use before `erase` removes it from the
    // list.
    useDnsServer(servers.front());
    servers.erase(servers.begin());
    settings().backupDnsServers = std::move(servers);
}

void commentTable(Test& test) {
    test.addComments({"", "The following table lists the state of all configured", "DNS servers."});
    commentDnsServerTable(test);
}

}  // namespace

std::map<std::string, DnsServerRecord>& dnsServerTable() {
    // Never destroyed, so references to its records stay usable until the process ends.
    static auto& table = *new std::map<std::string, DnsServerRecord>;
    return table;
}

void commentDnsServerTable(Test& test) {
    for (const auto& [address, server] : dnsServerTable()) {
        // The verdict is tested before `tcpDead`, so that a dead server isn't described as having
        // working UDP. Only marginal servers reach the last two texts.
        const char* state = server.verdict == DnsVerdict::good   ? "OK"
                            : server.verdict == DnsVerdict::dead ? "dead"
                            : server.tcpDead                     ? "TCP dead but UDP OK"
                                                                 : "marginal";
        test.comment(" %s (%s): %s", address.c_str(),
                     server.ptrName.empty() ? "unknown" : server.ptrName.c_str(), state);
    }
}

std::unique_ptr<NSLooker> lookerAt(const DnsServerRecord& server, DnsTransport transport) {
    // One lost datagram doesn't make a server silent.
    return std::make_unique<NSLooker>(server.address, std::vector{5s, 5s}, transport);
}

void useDnsServer(const DnsServerRecord& server) {
    settings().dnsUdpLooker = lookerAt(server, DnsTransport::udp);
    // A null TCP looker tells later code that this server can't be asked over TCP.
    settings().dnsTcpLooker = server.tcpDead ? nullptr : lookerAt(server, DnsTransport::tcp);
}

bool dnsCheck() {
    probeDnsServers();
    Test test("DNSCHECK", "Analyze basic health of DNS servers");
    // Must follow the probing and precede `serversOf`: a new record's verdict is `good` until it
    // is judged.
    for (auto& [address, server] : dnsServerTable()) judge(server);
    const std::vector<DnsServerRecord> good = serversOf(DnsVerdict::good);
    const std::vector<DnsServerRecord> marginal = serversOf(DnsVerdict::marginal);

    if (good.empty() && marginal.empty()) {
        test.fail({"No good DNS servers were found.", "You must fix this issue before continuing.",
                   "Check the IP addresses in /etc/resolv.conf",
                   "Alternatively you can use the -s <server> option and",
                   "place all required system names in /etc/hosts,",
                   "but this is not recommended."});
        commentTable(test);
        return false;
    }
    // A slow server may be the only one that knows the domain.
    std::vector<DnsServerRecord> usable = good;
    // Good servers go first, so a marginal one is chosen only if there is no good one. With A good
    // and B and C marginal, A is used while B and C become the backups.
    usable.insert(usable.end(), marginal.begin(), marginal.end());
    chooseDnsServer(std::move(usable));
    // The table also holds the dead servers, so a single dead or marginal one makes the sizes
    // differ.
    if (good.size() < dnsServerTable().size()) {
        test.warn({"One or more DNS servers are dead or marginal.",
                   "Check the following IP addresses in /etc/resolv.conf."});
        commentTable(test);
    } else if (good.size() == 1) {
        test.warn({"Only one DNS server was found in /etc/resolv.conf.",
                   "At least one backup DNS server is recommended for",
                   "enterprise installations."});
    }
    // Independent of the warnings above. One good server among three brings both the table and
    // this advice. With none good but some marginal, only the table warning appears and the result
    // is still true.
    if (good.size() == 1)
        test.warn({"Only one good DNS server was found",
                   "You might be able to continue but it is likely that you", "will have problems.",
                   "Add more good DNS servers into /etc/resolv.conf."});
    return true;
}

bool checkServerOption() {
    Test test("SRVOPT", "Checking that the -s server exists");
    const std::string& server = settings().serverName;
    try {
        const HostentPtr host = IntegratedLookup(server, LookupBy::name, RouteCheck::no);
        // A result without addresses is treated like a failed look-up and falls through to the
        // failure below. Exceptions of other types than the one caught here leave the function.
        if (host && !host->addresses.empty()) return true;
    } catch (const ZORVException&) {
        // DNS may be what is broken; the advice is the same.
    }
    test.fail();
    test.comment("Server %s is not known by DNS or /etc/hosts.", server.c_str());
    test.addComments({"If you are sure the name is correct then add it to /etc/hosts."});
    return false;
}

}  // namespace preflint
