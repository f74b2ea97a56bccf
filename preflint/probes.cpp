/*
 * Turns one connection or one lookup into a ProbeOutcome, so that callers deal with neither
 * exceptions nor error numbers. Both DNS probes share a helper that takes the transport, while the
 * TCP probe and the SMB probe map an error number, where 0 means success and ETIME a time-out.
 * Their other errors also go to the diagnostics.
 */
#include "preflint/probes.h"

#include <chrono>

#include "base/dns/looker.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/system/connectutil.h"
#include "base/system/smb_probe.h"
#include "preflint/diagnostics.h"
#include "preflint/settings.h"
#include "preflint/test.h"
#include "safe/clock.h"
#include "safe/descriptor.h"

namespace preflint {
namespace {

using namespace std::chrono_literals;

constexpr auto CONNECT_TIMEOUT = 10s;
constexpr auto DNS_TIMEOUT = 2s;

ProbeOutcome probeDns(const std::string& server, const std::string& name, DnsTransport transport) {
    spinnerStep();
    try {
        // The addresses found are dropped: what counts is whether the lookup returns or throws. A
        // reply cut short for UDP falls through to `answered`, since the server did respond.
        NSLooker(server, DNS_TIMEOUT, transport).lookup(name, recursionWanted());
    } catch (const TryAgainException&) {
        // The answer is too long for UDP, as a domain has an address for each controller.
    } catch (const TimeoutException&) {
        return ProbeOutcome::timedOut;
    } catch (const std::exception&) {
        return ProbeOutcome::failed;
    }
    spinnerStep();
    return ProbeOutcome::answered;
}

}  // namespace

ProbeOutcome probeTcpPort(const sockaddr_in& address) {
    const Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (connection < 0) {
        diagLine("Get Socket failed: %d %s\n", errno, safeStrerror(errno).c_str());
        return ProbeOutcome::failed;
    }
    const int error = connectWithTimeout(connection, address, Deadline::after(CONNECT_TIMEOUT));
    if (error == 0) return ProbeOutcome::answered;
    // A refused connection, ECONNREFUSED, matches neither test and so ends as `failed`.
    if (error == ETIME) return ProbeOutcome::timedOut;
    diagLine("err from getsockopt: %d\n", error);
    return ProbeOutcome::failed;
}

ProbeOutcome probeSmbPort(const sockaddr_in& address) {
    std::string error;
    const int result = TrySmbNegotiate(address, error);
    if (result == 0) return ProbeOutcome::answered;
    diagLine("%s\n", error.c_str());
    return result == ETIME ? ProbeOutcome::timedOut : ProbeOutcome::failed;
}

ProbeOutcome probeDnsUdp(const std::string& server, const std::string& name) {
    return probeDns(server, name, DnsTransport::udp);
}

ProbeOutcome probeDnsTcp(const std::string& server, const std::string& name) {
    return probeDns(server, name, DnsTransport::tcp);
}

bool recursionWanted() {
    return settings().recursive ||
           Props().getBool(PN::QUORAD_DNS_CACHINGSERVER, defaults::QUORAD_DNS_CACHINGSERVER);
}

// The clock's starting point is arbitrary, so only the difference of two calls means something.
double nowSeconds() {
    return std::chrono::duration<double>(monotonicNow().time_since_epoch()).count();
}

std::string formatTime(time_t time) {
    tm local{};
    localtime_r(&time, &local);
    char text[64];
    // strftime returns the length that it wrote, or 0 when the text does not fit into 64 bytes,
    // which then gives an empty string.
    return std::string(text, strftime(text, sizeof text, "%a %b, %d %T %Z", &local));
}

}  // namespace preflint
