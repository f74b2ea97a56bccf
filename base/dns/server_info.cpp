/*
 * Keeps the counters and the average answer time of one DNS server, and prints them for the state
 * report. Sweeps and look-ups both feed record(), whose last code and average later decide the
 * order after a deep sweep. It leaves `alive` to its callers. Neither method locks, so the caller
 * has to hold the mutex of the server list.
 */
#include "base/dns/server_info.h"

#include <algorithm>

#include "base/foundation/text.h"

namespace zorv {

void DnsSvrInfo::record(DnsTransport transport, int status, std::chrono::duration<double> elapsed) {
    Results& results = transport == DnsTransport::tcp ? tcp : udp;
    switch (status) {
        case NSLooker::NO_ERROR:
            ++results.success;
            break;
        case NSLooker::SERVER_FAILURE:
            ++results.serverFail;
            break;
        case NSLooker::NO_SUCH_NAME:
            ++results.noSuchName;
            break;
        case NSLooker::TRUNCATED:
            ++results.truncations;
            break;
        case NSLooker::FAILED:
            ++results.ioFailures;
            break;
        case NSLooker::TIMED_OUT:
            ++results.timeouts;
            break;
        default:
            ++results.failures;
    }
    // Intervals are measured with the monotonic time, which changes of the system clock don't
    // disturb; the wall time is only printed.
    lastTried = monotonicNow();
    lastQueryTime = wallSeconds();
    lastDnsCode = status;
    // The average moves slowly, so that one late answer doesn't change the order of the servers.
    constexpr std::chrono::duration<double> STEP{0.000333};
    // An average of 0 means that nothing was measured yet, so the first time is taken as it is.
    // Later steps are limited: from 0.010 s, an answer after 2 s leads only to 0.010333 s. A step
    // down is at most `elapsed`, which is then less than the average, so the average can't fall
    // back to 0.
    if (averageTime.count() == 0)
        averageTime = elapsed;
    else
        averageTime +=
            std::clamp(elapsed - averageTime, -std::min(STEP, elapsed), std::min(STEP, elapsed));
}

std::string DnsSvrInfo::toString() const {
    std::string text = "IP:              " + ip + "\n";
    text += std::string("Status:          ") + (alive ? "Alive" : "Dead") + "\n";
    const std::pair<const char*, unsigned> counters[] = {
        {"udpSuccess:      ", udp.success},     {"tcpSuccess:      ", tcp.success},
        {"udpNoSuchName:   ", udp.noSuchName},  {"tcpNoSuchName:   ", tcp.noSuchName},
        {"udpTruncations:  ", udp.truncations}, {"tcpTruncations:  ", tcp.truncations},
        {"udpIOFailures:   ", udp.ioFailures},  {"tcpIOFailures:   ", tcp.ioFailures},
        {"udpTimeouts:     ", udp.timeouts},    {"tcpTimeouts:     ", tcp.timeouts},
        {"udpFailures:     ", udp.failures},    {"tcpFailures:     ", tcp.failures},
        {"udpServerFail:   ", udp.serverFail},  {"tcpServerFail:   ", tcp.serverFail},
    };
    for (const auto& [label, count] : counters) text += label + std::to_string(count) + "\n";
    text += "lastQueryTime:   " + timeToString(lastQueryTime) + "\n";
    // Codes of our own are shown as 16 bits: a time-out is 65534.
    text += VS("lastDnsCode:     %u\n", static_cast<uint16_t>(lastDnsCode));
    return text + VS("Average Time:    %g seconds\n\n", averageTime.count());
}

}  // namespace zorv
