// What the probes of a DNS server have shown.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "preflint/probes.h"

namespace preflint {

enum class DnsVerdict : uint8_t { good, marginal, dead };

struct DnsServerRecord {
    struct Probe {
        ProbeOutcome outcome;
        double seconds;
    };

    std::string address;
    // Its name by a reverse look-up; empty when it has none.
    std::string ptrName;
    std::vector<Probe> udpResults;
    Probe tcpResult{ProbeOutcome::failed, 0};

    DnsVerdict verdict = DnsVerdict::good;
    bool tcpDead = false;
};

}  // namespace preflint
