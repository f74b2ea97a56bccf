// What is known of a domain controller or global catalog.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "preflint/probes.h"

namespace preflint {

enum class DcStatus : uint8_t {
    Working = 0,  // every port of one of its addresses answered
    Unprobed = 2,
    Unusable = 3,
};

struct PortProbeResult {
    std::string portLabel;  // "ldap(389)/udp"
    ProbeOutcome outcome;
    double responseTime;  // seconds
};

struct DcRecord {
    std::string hostName;
    // As its root DSE names it, in lower case; empty until that was read.
    std::string reportedDomain;
    // Its full name, as its root DSE has it; empty until that was read.
    std::string reportedName;
    std::vector<std::string> addresses;
    // By address.
    std::map<std::string, std::vector<PortProbeResult>> probeResults;
    DcStatus status = DcStatus::Unprobed;
    std::string dcSite;
    // The site that it assigns to this host.
    std::string clientSite;
};

// By host name.
using DcList = std::map<std::string, DcRecord>;

}  // namespace preflint
