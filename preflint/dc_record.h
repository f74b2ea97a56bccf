// The results of probing one domain controller or global catalog.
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
    // The controller's domain according to its root DSE, in lower case; empty until that was read.
    std::string reportedDomain;
    // The controller's DNS name according to its root DSE; empty until that was read.
    std::string reportedName;
    std::vector<std::string> addresses;
    // The results of the port scan of each address.
    std::map<std::string, std::vector<PortProbeResult>> probeResults;
    DcStatus status = DcStatus::Unprobed;
    std::string dcSite;  // the controller's own site
    // The site that the controller assigns to this host.
    std::string clientSite;
};

// Controllers, keyed and ordered by host name.
using DcList = std::map<std::string, DcRecord>;

}  // namespace preflint
