// The results of probing one DNS server.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "preflint/probes.h"

namespace preflint {

// A server is good when it answered every probe within `dnsMargin`, dead when it answered no UDP
// probe, and marginal otherwise.
enum class DnsVerdict : uint8_t { good, marginal, dead };

struct DnsServerRecord {
    struct Probe {
        ProbeOutcome outcome;
        double seconds;
    };

    std::string address;
    // The server's name from a reverse look-up; empty when it has none.
    std::string ptrName;
    std::vector<Probe> udpResults;
    Probe tcpResult{ProbeOutcome::failed, 0};

    DnsVerdict verdict = DnsVerdict::good;
    bool tcpDead = false;
};

}  // namespace preflint
