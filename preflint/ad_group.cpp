#include "preflint/ad_group.h"

#include <chrono>
#include <optional>
#include <tuple>

#include "base/foundation/text.h"
#include "base/ldap/site_info.h"
#include "preflint/background.h"
#include "preflint/clock_checks.h"
#include "preflint/dc_addresses.h"
#include "preflint/dc_probes.h"
#include "preflint/diagnostics.h"
#include "preflint/directory_checks.h"
#include "preflint/dns_checks.h"
#include "preflint/dns_symmetry.h"
#include "preflint/service_lookup.h"
#include "preflint/settings.h"
#include "preflint/test.h"
#include "preflint/trust_checks.h"

namespace preflint {
namespace {

void checkDomainName() {
    const std::string domain = trim(settings().domain);
    Test test("DOMNAME", "Check that the domain name is reasonable");
    if (domain.find('.') == domain.npos) {
        test.warn();
        test.comment("%s does not look like a domain name.", domain.c_str());
        test.addComments({"It should contain at least one dot ('.') character."});
    } else if (domain.ends_with(".local")) {
        test.warn();
        test.comment("The Active Directory domain name %s may cause", domain.c_str());
        test.addComments({"resolution problems with the operating system domain",
                          "name server. We strongly suggest you do not use .local",
                          "as the last component in your Active Directory domain name.",
                          "If you must, please see the release notes for your operating",
                          "system and ensure you have disabled multicast DNS."});
    }
}

// Asks the current DNS server, and then the backup servers. The first one that has such records is
// the current server from then on.
SrvRecords askAllServersFor(const std::string& name) {
    SrvRecords records = lookupSrvRecords(name);
    if (!records.empty()) return records;
    PrecheckSettings& run = settings();
    auto currentUdp = std::move(run.dnsUdpLooker), currentTcp = std::move(run.dnsTcpLooker);
    for (const DnsServerRecord& server : run.backupDnsServers) {
        useDnsServer(server);
        records = lookupSrvRecords(name);
        if (!records.empty()) return records;
    }
    // A trusted domain may be gone, and the last server may not know the next one.
    run.dnsUdpLooker = std::move(currentUdp);
    run.dnsTcpLooker = std::move(currentTcp);
    return {};
}

// The test ADDC: looks the domain's controllers up in DNS. Returns false when there are none.
bool findDomainControllers() {
    const PrecheckSettings& run = settings();
    const char* domain = run.domain.c_str();
    Test test("ADDC", "Find domain controllers in DNS");
    const SrvRecords controllers = askAllServersFor("_ldap._tcp." + run.domain);
    if (controllers.empty()) {
        test.fail();
        test.comment("Cannot find information for domain %s in DNS.", domain);
        test.addComments({"Most likely causes are:"});
        test.comment(" a) The domain name, %s, that you entered is wrong", domain);
        test.addComments({" b) /etc/resolv.conf does not point to a DNS server that knows",
                          "    about the domain", "Configured DNS servers are:"});
        commentDnsServerTable(test);
        test.addComments({"", "If you cannot resolve this issue then get the name of a Domain"});
        test.comment("Controller for %s and rerun preflint with the", domain);
        test.addComments({"-s <server> option."});
        return false;
    }
    if (controllers.size() == 1 && run.performance) {
        test.warn();
        test.comment("Only one DC was found in DNS for domain %s.", domain);
        test.addComments({"More than one DC per domain is recommended for performance."});
    }
    storeSrvRecords(controllers, run.domain);
    return true;
}

// Asks a controller for this host's site, at the first of its `addresses` that answers.
std::string askForOwnSite(const std::vector<std::string>& addresses) {
    constexpr std::chrono::seconds TIMEOUT{2};
    for (const std::string& address : addresses)
        if (const auto info = loadSiteInfoForDC({}, address, Deadline::after(TIMEOUT)))
            return info->siteName2;
    return "";
}

// Sets `settings().siteName` from the first controller that assigns this host a site.
void findOwnSite() {
    using Site = Background<std::string>;
    const auto ask = [](DcRecord& dc) {
        // The diagnostics of this look-up are printed later, when the controller is probed.
        std::ignore = resolveDcAddresses(dc);
        return Site([addresses = dc.addresses] { return askForOwnSite(addresses); });
    };
    std::vector<DcRecord*> controllers;
    for (auto& [name, dc] : controllersOfDomain()) controllers.push_back(&dc);
    WorkAhead sites(controllers, ask);
    for (size_t i = 0; i < controllers.size() && settings().siteName.empty(); ++i)
        settings().siteName = sites.next().get();
}

void restrictToSiteDcs() {
    PrecheckSettings& run = settings();
    const SrvRecords controllers =
        lookupSrvRecords("_ldap._tcp." + run.siteName + "._sites." + run.domain);
    controllersOfDomain().clear();
    storeSrvRecords(controllers, run.domain);
    run.partialScan = true;
}

// For -S: restricts the list of controllers to this host's site. Returns false, with a warning,
// when the host has no site.
bool chooseSite() {
    PrecheckSettings& run = settings();
    if (run.siteName.empty()) {
        diagLine("finding our site\n");
        findOwnSite();
        diagLine("The detected site is %s\n", run.siteName.c_str());
    }
    if (!run.siteName.empty()) {
        restrictToSiteDcs();
        return true;
    }
    Test test("SITEUP", "Check DCs for " + run.domain + " in our site");
    test.warn({"No site was found for this machine.", "The DCs of all sites are checked."});
    return false;
}

// Fills the domain's list of controllers and returns how many of them to probe, or nothing when DNS
// lists none.
std::optional<size_t> chooseControllers() {
    PrecheckSettings& run = settings();
    if (!run.serverName.empty()) {
        diagLine("Using specified server %s\n", run.serverName.c_str());
        controllersOfDomain()[run.serverName].hostName = run.serverName;
        return 1;
    }
    if (!findDomainControllers()) return std::nullopt;
    if (run.allDcs || (run.siteOnly && chooseSite())) return controllersOfDomain().size();
    const auto limit = static_cast<size_t>(run.dcLimit);
    if (limit < controllersOfDomain().size()) {
        run.partialScan = true;
        diagLine("Domain is big, we only search the first %zu domain controllers\n", limit);
    }
    return limit;
}

}  // namespace

void runAdGroup() {
    diagLine("Domain Diagnostics:\n");
    checkDomainName();
    settings().partialScan = false;
    const std::optional<size_t> limit = chooseControllers();
    if (!limit) return;
    const DcClocks clocks = beginReadingClocks();
    probeDomainControllers(*limit);
    checkGlobalCatalogs();
    if (!checkOperationalDcs()) return;
    checkSiteDcs();
    checkDnsSymmetry();
    checkSite();
    checkClock();
    checkDcClocks(clocks);
    if (settings().checkTrusts) runTrustChecks();
}

}  // namespace preflint
