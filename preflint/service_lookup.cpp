#include "preflint/service_lookup.h"

#include "base/foundation/exception.h"
#include "preflint/diagnostics.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

SrvRecords ask(const std::string& name) {
    const PrecheckSettings& run = settings();
    if (!run.dnsUdpLooker) return {};
    try {
        return run.dnsUdpLooker->lookupSrv(name, true);
    } catch (const TryAgainException&) {
        if (run.dnsTcpLooker) return run.dnsTcpLooker->lookupSrv(name, true);
        diagLine("UDP trunc during SRV lookup: no tcp\n");
        return {};
    }
}

}  // namespace

SrvRecords lookupSrvRecords(const std::string& name) {
    const Indentation deeper;
    diagLine("DNS query for: %s\n", name.c_str());
    spinnerStep();
    SrvRecords records;
    try {
        records = ask(name);
    } catch (const std::exception& e) {
        diagLine("Exception during SRV lookup %s\n", e.what());
    }
    diagLine("Found SRV records:\n");
    const Indentation evenDeeper;
    for (const SrvRecord& record : records) diagLine("%s:%d\n", record.target.c_str(), record.port);
    return records;
}

void storeSrvRecords(const SrvRecords& records, const std::string& domain) {
    diagLine("Found SRV records:\n");
    DcList& hosts = settings().domainControllers[domain];
    for (const SrvRecord& record : records) hosts[record.target].hostName = record.target;
}

}  // namespace preflint
