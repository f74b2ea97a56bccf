/*
 * Finds the forest's global catalogs in DNS and probes them, then ranks the working domain
 * controllers by response time and judges the host's site by that ranking. The ranking is a shared
 * table that `checkOperationalDcs` fills; `checkSiteDcs` and `checkSite` only read it, so they
 * have to run later. Catalog probes are begun ahead of their reports, which are then printed in
 * list order.
 */
#include "preflint/directory_checks.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/foundation/text.h"
#include "preflint/background.h"
#include "preflint/dc_addresses.h"
#include "preflint/diagnostics.h"
#include "preflint/port_scan.h"
#include "preflint/service_lookup.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

// Working controllers by the milliseconds that they take to answer.
using PerformanceTable = std::multimap<int, DcRecord*>;

// Allocated once and never freed, so no destructor runs at exit. The entries point into the
// records of `controllersOfDomain()`, so they are valid only while those records stay in place.
PerformanceTable& dcPerformanceTable() {
    static auto& table = *new PerformanceTable;
    return table;
}

// First half of a catalog's probe: resolves the addresses and requests the port of each one
// without looking at the results. The returned diagnostics go to `reportCatalog`, which prints
// them in their proper place.
std::string beginProbingCatalog(DcRecord& catalog) {
    std::string diagnostics = resolveDcAddresses(catalog);
    const Indentation ofItsPorts(2 * Indentation::STEP);
    for (const std::string& address : catalog.addresses) catalogPort(address);
    return diagnostics;
}

// Second half of the probe. It needs the addresses that `beginProbingCatalog` has stored in the
// record, and asks `catalogPort` for the same addresses again to get their results.
void reportCatalog(DcRecord& catalog, const std::string& addressDiagnostics) {
    reportDcAddresses(catalog, addressDiagnostics);
    if (catalog.addresses.empty()) return;
    const Indentation deeper;
    diagLine("Probe GC: %s\n", catalog.hostName.c_str());
    for (const std::string& address : catalog.addresses) {
        diagLine("Probe this GC with its IP address: %s\n", address.c_str());
        Test test("GCPORT", "Port scan of GC " + catalog.hostName + " " + address);
        reportPorts(test, "GC", {catalogPort(address).get()});
    }
}

// Returns whether one of the forest's catalogs has an address.
bool probeCatalogs() {
    PrecheckSettings& run = settings();
    diagLine("Locating global catalogs for %s from DNS.\n", run.forestName.c_str());
    // Narrows the query to one site only if the site is known and not all controllers are wanted.
    // For site Berlin and forest corp.example the name is `_gc._tcp.Berlin._sites.corp.example`,
    // otherwise `_gc._tcp.corp.example`.
    const bool ofSite = run.siteOnly && !run.allDcs && !run.siteName.empty();
    // With -X the list may still hold the global catalogs of another forest.
    run.domainControllers.erase("*");
    storeSrvRecords(
        lookupSrvRecords("_gc._tcp." + (ofSite ? run.siteName + "._sites." : "") + run.forestName),
        "*");

    // The subscript creates an empty list if the look-up stored nothing, so the loops below simply
    // do nothing and the result is false.
    DcList& known = run.domainControllers["*"];
    std::vector<DcRecord*> catalogs;
    // Takes the first `dcLimit` catalogs in list order. With 30 known and a limit of 10, ten are
    // probed and the message after the loop tells that the scan stopped early.
    for (auto& [name, catalog] : known)
        if (catalogs.size() < static_cast<size_t>(run.dcLimit)) catalogs.push_back(&catalog);
    bool found = false;
    WorkAhead probes(catalogs, beginProbingCatalog);
    for (DcRecord* catalog : catalogs) {
        // `next()` has to be called once for each catalog and in the order of `catalogs`, because
        // the diagnostics it returns are matched to the record by position alone.
        reportCatalog(*catalog, probes.next());
        // An address is enough here. Whether the port answered is the matter of GCPORT and doesn't
        // change this result.
        found = found || !catalog->addresses.empty();
    }
    if (catalogs.size() < known.size()) diagLine("stopped GC scan because domain is big\n");
    return found;
}

// The quickest answer to an LDAP ping, which is the first port of each scan.
std::optional<int> responseTime(const DcRecord& dc) {
    std::optional<int> best;
    for (const auto& [address, ports] : dc.probeResults) {
        // Every scan in `probeResults` must hold at least one port, since `front()` needs an
        // element.
        const PortProbeResult& ldap = ports.front();
        if (ldap.outcome != ProbeOutcome::answered) continue;
        // Seconds become whole milliseconds, rounded down. Answers after 0.0308 and 0.0124 seconds
        // give 30 and 12, and the result is 12.
        const int time = static_cast<int>(ldap.responseTime * 1000);
        best = std::min(best.value_or(time), time);
    }
    // Empty if no address answered the ping. `fillPerformanceTable` then leaves the controller
    // out, even when its status is Working.
    return best;
}

void fillPerformanceTable() {
    PerformanceTable& table = dcPerformanceTable();
    // The table is rebuilt from scratch, so a second call doesn't enter controllers twice. Being a
    // multimap, it keeps controllers with equal times side by side.
    table.clear();
    for (auto& [name, dc] : controllersOfDomain())
        if (dc.status == DcStatus::Working)
            if (const auto time = responseTime(dc)) table.emplace(*time, &dc);
    diagLine("DC performance table\n");
    for (const auto& [time, dc] : table)
        diagLine("%s udp response %dms site=%s\n", dc->hostName.c_str(), time, dc->dcSite.c_str());
}

// Whether DNS names a controller of this host's site that wasn't tested. The domain's own list
// lacks read-only controllers, and those of branch offices that shall serve their own site only.
bool siteHasUntestedDcs() {
    const PrecheckSettings& run = settings();
    // With a server given by name, the others are taken as untested without asking DNS.
    if (!run.serverName.empty()) return true;
    const DcList& controllers = controllersOfDomain();
    const auto isUntested = [&](const SrvRecord& record) {
        const auto dc = controllers.find(record.target);
        // A controller that DNS lists but the domain's list lacks counts as untested, just like
        // one that is listed and still unprobed.
        return dc == controllers.end() || dc->second.status == DcStatus::Unprobed;
    };
    return std::ranges::any_of(
        lookupSrvRecords("_ldap._tcp." + run.siteName + "._sites." + run.domain), isUntested);
}

}  // namespace

void checkGlobalCatalogs() {
    const PrecheckSettings& run = settings();
    if (!run.serverName.empty()) {
        Test test("ADGC", "Check Global Catalog servers");
        test.note({"Server is specified. GC check is skipped."});
        return;
    }
    diagLine("\n");
    // Without a forest name there is nothing to look up, and the check ends in the warning below.
    const bool found = !run.forestName.empty() && probeCatalogs();
    // Created after the probing, so that the GCPORT tests of the catalogs are finished before this
    // one begins.
    Test test("ADGC", "Check Global Catalog servers");
    if (found) return;
    test.warn();
    test.comment("There is no GC in site \"%s\".", run.siteName.c_str());
    test.addComments({"It is recommended that a GC exist in each site."});
}

bool checkOperationalDcs() {
    PrecheckSettings& run = settings();
    Test test("DCUP", "Check for operational DCs in " + run.domain);
    fillPerformanceTable();
    if (!dcPerformanceTable().empty()) {
        // The table is sorted by time, so its first entry is the quickest controller.
        run.selectedDc = dcPerformanceTable().begin()->second;
        return true;
    }
    test.fail({"No working domain controllers were found."});
    if (run.partialScan)
        test.addComments({"Not all DCs were tested so it is possible that there might",
                          "be some working DCs. You can force a full scan with --alldc."});
    return false;
}

void checkSiteDcs() {
    const PrecheckSettings& run = settings();
    if (run.siteName.empty()) return;
    Test test("SITEUP", "Check DCs for " + run.domain + " in our site");
    const auto isInSite = [&](const auto& entry) { return entry.second->dcSite == run.siteName; };
    if (std::ranges::any_of(dcPerformanceTable(), isInSite)) return;
    const bool isUncertain = siteHasUntestedDcs();
    // A site controller that wasn't tested might work, so the missing one is only a failure when
    // all were tested.
    isUncertain ? test.warn() : test.fail();
    test.addComments({"No working domain controllers were found in this site."});
    if (isUncertain)
        test.addComments({"Not all DCs of the site were tested. You can test them with -S."});
}

void checkSite() {
    const Indentation deeper;
    const DcRecord& dc = *settings().selectedDc;
    // Needs a filled table and a selected controller; both are dereferenced unchecked. A true
    // result of `checkOperationalDcs` guarantees them.
    const auto& [bestTime, quickest] = *dcPerformanceTable().begin();
    const std::string& guess = quickest->dcSite;
    const std::string& site = dc.clientSite;
    {
        Test test("ADSITE", "Check that this machine's subnet is in a site known by AD");
        diagLine("Retrieving site information from %s\n", dc.hostName.c_str());
        if (site.empty()) {
            test.fail({"This machine's subnet is not known by AD."});
            if (!guess.empty())
                test.comment("We guess you should be in the site %s.", guess.c_str());
            // Without a site for this host there is nothing to compare, so GSITE is skipped. The
            // block around ADSITE ends that test before GSITE starts.
            return;
        }
    }
    Test test("GSITE", "See if we think this is the correct site");
    if (guess.empty()) {
        test.fail({"Your Domain Controllers do not seem to know", "what site they are in."});
        return;
    }
    constexpr int WORTH_A_MOVE = 50;  // milliseconds
    // Because of the sorting, the first match is the quickest controller of our site.
    const auto ours = std::ranges::find_if(
        dcPerformanceTable(), [&](const auto& entry) { return entry.second->dcSite == site; });
    // With a best time of 5 ms, a site controller at 55 ms is still accepted and one at 56 ms
    // brings the warning. A site without any controller in the table passes silently here; SITEUP
    // reports that case.
    if (ours == dcPerformanceTable().end() || ours->first - bestTime <= WORTH_A_MOVE) return;
    test.warn();
    test.comment("You are in site %s but we think you", site.c_str());
    test.comment("should be in %s.", guess.c_str());
}

}  // namespace preflint
