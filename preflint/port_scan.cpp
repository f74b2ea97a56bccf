/*
 * Probes the ports of a server and turns the outcomes into diagnostics and test comments.
 * `scanPorts` makes one job for each row of `PORTS`, and each job calls `tryPort`, which runs the
 * probe of the row, repeats it where needed and measures the time. The global catalog port is kept
 * apart, with one job per address for the whole process. `reportPorts` takes the finished results
 * and warns of those that didn't answer.
 */
#include "preflint/port_scan.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <optional>

#include "base/dns/sntp.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/ldap/udp_binding.h"
#include "base/locate/kdc_probe.h"
#include "base/locate/services.h"
#include "base/system/netaddr.h"
#include "preflint/diagnostics.h"
#include "preflint/settings.h"

namespace preflint {
namespace {

// Of one try over UDP. Two take as long as a connection over TCP.
constexpr std::chrono::seconds UDP_TIMEOUT{5};

struct Port {
    const char* heading;
    const char* name;
    ServiceType service;
    const char* protocol;
    // The NTP probe also stores the server's time in `time`.
    ProbeOutcome (*probe)(const NetAddr& address, time_t& time);
    // How often the port is probed. The shortest response time counts.
    int answers = 1;
};

// The unnamed parameter is there only to give all the probes the signature that `Port::probe`
// needs.
ProbeOutcome probeTcp(const NetAddr& address, time_t&) { return probeTcpPort(address.getAddr()); }
ProbeOutcome probeSmb(const NetAddr& address, time_t&) { return probeSmbPort(address.getAddr()); }

ProbeOutcome probeLdapUdp(const NetAddr& address, time_t&) {
    try {
        UDPBinding controller(address.toString());
        controller.setSearchTimeout(UDP_TIMEOUT);
        // The attribute "1.1" asks LDAP for entries without attributes, which keeps the answer
        // small. An empty result counts as failed, but any exception counts as timed out and so
        // earns the port a second try in `tryPort`.
        if (!controller.search({.attributes = {"1.1"}}).empty()) return ProbeOutcome::answered;
        diagMore("refused");
        return ProbeOutcome::failed;
    } catch (const std::exception& e) {
        diagLine("error in udp ldap test %s\n", e.what());
        return ProbeOutcome::timedOut;
    }
}

ProbeOutcome probeKerberosUdp(const NetAddr& address, time_t&) {
    switch (probeKdcOverUdp(address.toString(), Deadline::after(UDP_TIMEOUT))) {
        case 0:
            return ProbeOutcome::answered;
        case ETIME:
            return ProbeOutcome::timedOut;
        default:
            return ProbeOutcome::failed;
    }
}

ProbeOutcome probeNtp(const NetAddr& address, time_t& time) {
    try {
        // When this throws, `time` keeps its value, and `tryPort` then prints no server time.
        time = getNtpTime(address.toString());
        return ProbeOutcome::answered;
    } catch (const TimeoutException&) {
        return ProbeOutcome::timedOut;
    } catch (const ZORVException&) {
        return ProbeOutcome::failed;
    }
}

// The first row matters: the jobs of the later rows wait a moment for it. It is also the only one
// probed up to three times.
constexpr Port PORTS[] = {
    {"LDAP UDP port test", "ldap", ServiceType::ldap, "udp", probeLdapUdp, 3},
    {"NTP port test", "ntp", ServiceType::ntp, "udp", probeNtp},
    {"SMB port test", "smb", ServiceType::smb, "tcp", probeSmb},
    {"Kerberos TCP port test", "kerb", ServiceType::kdc, "tcp", probeTcp},
    {"Kerberos UDP port test", "kerb", ServiceType::kdc, "udp", probeKerberosUdp},
    {"kpassword TCP port test", "kpass", ServiceType::kpasswd, "tcp", probeTcp},
    {"LDAP TCP port test", "ldap", ServiceType::ldap, "tcp", probeTcp},
};
// Not in the table, so that `scanPorts` leaves it out and it is probed only through `catalogPort`.
constexpr Port CATALOG_PORT{"GC port test", "gc", ServiceType::gc, "tcp", probeTcp};

const char* wordFor(ProbeOutcome outcome) {
    // Indexed by the numeric value of the outcome, so the words must keep the order of the
    // enumerators.
    constexpr const char* WORDS[] = {"OK", "timeout", "refused"};
    return WORDS[static_cast<int>(outcome)];
}

PortProbeResult tryPort(const Port& port, const std::string& host, const std::string& address) {
    const uint16_t number = serviceOf(port.service).port;
    NetAddr target;
    target.init(NetAddr::IPv4, address);
    target.setPort(number);
    // Stays 0 unless the NTP probe succeeds.
    time_t time = 0;
    const auto probe = [&] {
        // The clock starts anew for each probe, so the time of a second try doesn't include the
        // wait for the first.
        const double start = nowSeconds();
        const ProbeOutcome outcome = port.probe(target, time);
        return PortProbeResult{VS("%s(%d)/%s", port.name, number, port.protocol), outcome,
                               nowSeconds() - start};
    };

    diagLine("%s", port.heading);
    PortProbeResult result = probe();
    // One lost datagram doesn't make a port silent. TCP sends again by itself, for as long.
    if (result.outcome == ProbeOutcome::timedOut && std::string_view(port.protocol) == "udp")
        result = probe();
    // Runs only after an answer, and not at all when `answers` is 1. Times of 0.030, 0.012 and
    // 0.020 are reported as 0.012. A repeat that fails ends the loop but doesn't spoil the answer
    // already received.
    for (int more = port.answers - 1; more > 0 && result.outcome == ProbeOutcome::answered;
         --more) {
        const PortProbeResult again = probe();
        if (again.outcome != ProbeOutcome::answered) break;
        result.responseTime = std::min(result.responseTime, again.responseTime);
    }
    diagMore(" %s for IP %s, response time = %.4f\n", wordFor(result.outcome), address.c_str(),
             result.responseTime);
    if (time != 0)
        diagMore("server %s ( %s ) says the time is %s\n", host.c_str(), address.c_str(),
                 formatTime(time).c_str());
    return result;
}

}  // namespace

std::vector<PendingPort> scanPorts(const std::string& host, const std::string& address) {
    std::vector<PendingPort> ports;
    for (const Port& port : PORTS) {
        if (port.service == ServiceType::ntp && settings().skipNtp) continue;
        // Empty for the first job, which has nothing to wait for. It is a copy, because the vector
        // may move its elements as it grows and a reference into it would dangle.
        const auto first = ports.empty() ? std::nullopt : std::optional(ports.front());
        // `port` may be captured by reference since `PORTS` lives as long as the program. The
        // texts are copied because the job can outlive the arguments of this call.
        ports.emplace_back([&port, first, host, address] {
            if (first) letAnswerFirst(*first);
            return tryPort(port, host, address);
        });
    }
    return ports;
}

// The wait is limited, so a silent first port delays the others by half a second and not by its
// full timeouts.
void letAnswerFirst(const PendingPort& port) { port.waitFor(std::chrono::milliseconds(500)); }

const PendingPort& catalogPort(const std::string& address) {
    // Never destroyed, so that the program's end doesn't wait for a probe that nobody asked about.
    static auto& probes = *new std::map<std::string, PendingPort>;
    // The host name is left empty because `tryPort` prints it only with a server time, which this
    // probe never sets.
    const auto probe = [address] { return tryPort(CATALOG_PORT, {}, address); };
    // A known address gets its existing job back, so its port isn't probed again. The reference
    // stays valid because a map doesn't move its elements when others are added.
    return probes.try_emplace(address, probe).first->second;
}

// Returns true without touching `test` when every port answered, which includes an empty list.
// Otherwise it warns, with `kind` as the word for the server, and lists each failed port with its
// outcome.
bool reportPorts(Test& test, const char* kind, const std::vector<PortProbeResult>& ports) {
    const auto answered = [](const PortProbeResult& port) {
        return port.outcome == ProbeOutcome::answered;
    };
    if (std::ranges::all_of(ports, answered)) return true;
    test.warn({"One or more ports failed to respond correctly. Either:"});
    test.comment("  a) the %s with this IP address is offline", kind);
    test.addComments({"  b) a firewall is preventing access to a port",
                      "The following is a list of failed ports:"});
    for (const PortProbeResult& port : ports)
        if (!answered(port))
            test.comment("   %s - %s", port.portLabel.c_str(), wordFor(port.outcome));
    return false;
}

}  // namespace preflint
