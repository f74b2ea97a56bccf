// The options of a run and its findings so far, in one record that all checks share.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/dns/looker.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/context.h"
#include "preflint/dc_record.h"
#include "preflint/dns_server_record.h"

namespace preflint {

using namespace zorv;

struct PrecheckSettings {
    // The command line.
    std::string domain;  // in lower case
    bool runOs = false;
    bool runNet = false;
    bool runAd = false;
    std::string serverName;  // -s
    bool allDcs = false;     // -a
    bool siteOnly = false;   // -S
    int dcLimit = 10;        // -b
    bool checkTrusts = false;
    std::string user;
    Shredder password;
    bool performance = false;  // whether a single controller is worth a warning
    bool skipNtp = false;
    double dnsMargin = 0.1;  // seconds
    bool recursive = false;
    std::string checkSpace;
    std::set<std::string> extraDomains;
    bool verbose = false;
    std::string xmlPath;  // "-" is standard output
    std::string temporaryRoot;

    // The work directory, with a slash at its end. It is also the current directory.
    std::string workDirectory;

    // Text results are printed at the end instead of as each test ends.
    bool deferReport = false;

    // The number of all tests, and of those with a warning or a failure. `Test` keeps the counts.
    int testCount = 0;
    int warningCount = 0;
    int fatalCount = 0;

    // Facts about this host, for the XML report.
    std::string hostName;
    std::string osName;
    std::string osVersion;
    std::set<std::string> localAddresses;
    std::set<std::string> hostNames;
    // Created before the first check runs.
    std::unique_ptr<KerberosContext> kerberosContext;

    // The resolvers for the chosen DNS server. Both are null when no server is usable, and
    // `dnsTcpLooker` also when the server does not answer over TCP.
    std::unique_ptr<NSLooker> dnsUdpLooker;
    std::unique_ptr<NSLooker> dnsTcpLooker;
    // The servers to try next when the chosen server has no answer.
    std::vector<DnsServerRecord> backupDnsServers;

    // The findings of the ad group. `domainControllers` is keyed by domain, and has the forest's
    // global catalogs under "*".
    std::map<std::string, DcList> domainControllers;
    std::string forestName;
    std::string siteName;
    DcRecord* selectedDc = nullptr;
    bool noFunctionalLevels = false;
    bool partialScan = false;  // not every controller was probed
};

PrecheckSettings& settings();

// Returns the controllers of `settings().domain`, the domain that is being checked.
DcList& controllersOfDomain();

}  // namespace preflint
