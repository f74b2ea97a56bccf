#include "preflint/dc_probes.h"

#include <optional>
#include <string>
#include <vector>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "preflint/background.h"
#include "preflint/dc_addresses.h"
#include "preflint/diagnostics.h"
#include "preflint/port_scan.h"
#include "preflint/root_dse.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

// The probes of one controller that are running in the background.
struct ControllerScan {
    std::string addressDiagnostics;
    struct Address {
        std::string text;
        std::vector<PendingPort> ports;
    };
    std::vector<Address> addresses;
    std::optional<Background<RootDse>> rootDse;
};

ControllerScan beginScan(DcRecord& dc) {
    ControllerScan scan{resolveDcAddresses(dc), {}, {}};
    if (dc.addresses.empty()) return scan;
    const Indentation ofItsSteps(2 * Indentation::STEP);
    for (const std::string& address : dc.addresses) {
        scan.addresses.push_back({address, scanPorts(dc.hostName, address)});
        // The controller may be a global catalog too. Probing that port now saves a second time-out
        // on a silent host.
        if (settings().serverName.empty()) catalogPort(address);
    }
    const PendingPort& first = scan.addresses.front().ports.front();
    scan.rootDse.emplace([first, host = dc.hostName, addresses = dc.addresses] {
        letAnswerFirst(first);
        return readRootDse(host, addresses);
    });
    return scan;
}

void takeOver(DcRecord& dc, const RootDse& rootDse) {
    PrecheckSettings& run = settings();
    run.noFunctionalLevels = rootDse.noFunctionalLevels;
    if (run.forestName.empty()) run.forestName = rootDse.forest;
    dc.reportedDomain = rootDse.domain;
    dc.reportedName = rootDse.hostName;
    dc.dcSite = rootDse.dcSite;
    dc.clientSite = rootDse.clientSite;
}

// Returns whether the controller's root DSE names the domain being checked. Fails `test` when it
// names another domain.
bool belongsToDomain(Test& test, const DcRecord& dc) {
    if (dc.reportedDomain.empty()) return false;
    const std::string& domain = settings().domain;
    if (equalNoCase(domain, dc.reportedDomain)) return true;
    test.fail();
    test.comment("Host %s is not a DC for the requested", dc.hostName.c_str());
    test.comment("domain (%s), it thinks it is a DC", domain.c_str());
    test.comment("for %s.", dc.reportedDomain.c_str());
    test.addComments({"Check that the server name given in the '-s' option",
                      "really is a Domain Controller for that domain."});
    return false;
}

// Reports the test ADPORT for one address. Returns false when the controller's other addresses are
// to be skipped.
bool reportAddress(DcRecord& dc, const ControllerScan::Address& address,
                   const Background<RootDse>& rootDse) {
    diagLine("Probe this domain controller with its IP address: %s\n", address.text.c_str());
    Test test("ADPORT", "Port scan of DC " + dc.hostName + " " + address.text);
    std::vector<PortProbeResult>& ports = dc.probeResults[address.text];
    for (const PendingPort& port : address.ports) ports.push_back(port.get());
    {
        const Indentation ofItsSteps;
        // No request is known that every controller would answer.
        diagLine("Kpass UDP port test is left out\n");
    }
    if (reportPorts(test, "DC", ports)) dc.status = DcStatus::Working;
    if (ports.front().outcome != ProbeOutcome::answered) return true;

    if (dc.reportedDomain.empty()) {
        const RootDse& read = rootDse.get();
        takeOver(dc, read);
        // When a port has failed, its warning already gives the reason.
        if (!read.failure.empty() && test.state() == TestState::Pass)
            test.warn(
                {"All ports answer, but the root DSE of this DC cannot be read:", read.failure});
    }
    if (!belongsToDomain(test, dc)) {
        dc.status = DcStatus::Unusable;
        return false;
    }
    settings().selectedDc = &dc;
    return true;
}

// This host's site is the one that the first controller names.
void pickUpSite(const DcRecord& dc) {
    PrecheckSettings& run = settings();
    if (dc.dcSite.empty() || !run.siteName.empty()) return;
    run.siteName = dc.clientSite;
    diagLine(dc.clientSite.empty() ? "%s says we aren't in a site %s\n"
                                   : "%s says we are in a site %s\n",
             dc.hostName.c_str(), dc.clientSite.c_str());
}

void reportController(DcRecord& dc, const ControllerScan& scan) {
    reportDcAddresses(dc, scan.addressDiagnostics);
    if (dc.addresses.empty()) return;
    {
        const Indentation ofTheController;
        dc.status = DcStatus::Unusable;
        diagLine("Probe domain controller: %s\n", dc.hostName.c_str());
        for (const ControllerScan::Address& address : scan.addresses)
            if (!reportAddress(dc, address, *scan.rootDse)) break;
    }
    pickUpSite(dc);
}

}  // namespace

void probeDomainControllers(size_t limit) {
    // A short LDAP time-out for the rest of the run: a healthy controller answers these queries at
    // once.
    Props().setProperty(PN::QUORAD_LDAP_TIMEOUT, "5");
    std::vector<DcRecord*> controllers;
    for (auto& [name, dc] : controllersOfDomain())
        if (controllers.size() < limit) controllers.push_back(&dc);

    bool anyResolved = false;
    WorkAhead scans(controllers, beginScan);
    for (DcRecord* dc : controllers) {
        reportController(*dc, scans.next());
        anyResolved = anyResolved || !dc->addresses.empty();
    }
    Test test("ADDC", "Check Domain Controllers");
    if (!anyResolved) test.fail({"None of the DCs can be resolved."});
}

}  // namespace preflint
