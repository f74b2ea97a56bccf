/*
 * Asks every DNS server that isn't dead the same questions about the domain's controllers and
 * compares the answers. Each server gets two background jobs: one counts the controllers it lists,
 * the other compares its addresses with those already known. `compareServers` collects the results
 * server by server and `checkDnsSymmetry` turns them into one test result. The verdicts and TCP
 * flags of the server table must be set before, so this runs after `dnsCheck`.
 */
#include "preflint/dns_symmetry.h"

#include <memory>
#include <vector>

#include "base/dns/looker.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "preflint/background.h"
#include "preflint/diagnostics.h"
#include "preflint/dns_checks.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

// How many controllers the server lists; 0 when it could not tell.
size_t countControllers(const DnsServerRecord& server, const std::string& domain) {
    const std::string name = "_ldap._tcp." + domain;
    diagLine("symmetry test on %s\n", server.address.c_str());
    try {
        // TCP is preferred because a list of many controllers may not fit into a UDP answer.
        const auto transport = server.tcpDead ? DnsTransport::udp : DnsTransport::tcp;
        const size_t count = lookerAt(server, transport)->lookupSrv(name, true).size();
        diagLine("get srv list for domain ok %zu entries\n", count);
        return count;
    } catch (const std::exception& e) {
        diagLine("symmetry : failed lookup of %s %s\n", name.c_str(), e.what());
        // A failure looks the same as an empty list. `compareServers` leaves such a server out of
        // the size comparison and only counts it as one without a list.
        return 0;
    }
}

struct AddressAnswers {
    size_t asked = 0;
    size_t answered = 0;
    bool mismatch = false;
};

// Whether the server has all addresses that are known of the controller.
bool agrees(const DcRecord& dc, const std::vector<std::string>& answer) {
    for (const std::string& address : dc.addresses) {
        if (listContains(answer, address, Case::exact)) continue;
        diagLine("Mismatch: %s for DC %s is not in the set (%s)\n", address.c_str(),
                 dc.hostName.c_str(), joinComma(answer).c_str());
        return false;
    }
    return true;
}

// Asks over TCP when the answer is too long for `udpLooker`. Some servers add all name servers of
// the domain to it, and each controller may be one.
HostentPtr lookUpHost(const DnsServerRecord& server, NSLooker& udpLooker, const std::string& name) {
    try {
        return udpLooker.lookup(name, true);
    } catch (const TryAgainException&) {
        // Without TCP there is no second way to ask. The exception goes on to `compareAddresses`,
        // which logs it and leaves the controller unanswered.
        if (server.tcpDead) throw;
        return lookerAt(server, DnsTransport::tcp)->lookup(name, true);
    }
}

AddressAnswers compareAddresses(const DnsServerRecord& server, const std::vector<DcRecord>& dcs) {
    const std::unique_ptr<NSLooker> looker = lookerAt(server, DnsTransport::udp);
    // `asked` is set to the full number at the start, so controllers skipped after a timeout still
    // count as unanswered. With ten controllers and a timeout at the third, two answers out of ten
    // remain at most.
    AddressAnswers answers{.asked = dcs.size()};
    for (const DcRecord& dc : dcs) {
        try {
            const HostentPtr host = lookUpHost(server, *looker, dc.hostName);
            if (host && !host->addresses.empty()) {
                ++answers.answered;
                // Once set, the flag stays, but the loop goes on so that further mismatches are
                // logged and the answers counted.
                if (!agrees(dc, host->addresses)) answers.mismatch = true;
            } else {
                diagLine("Lookup for DC %s failed: \n", dc.hostName.c_str());
            }
        } catch (const std::exception& e) {
            diagLine("Lookup for DC %s failed: %s\n", dc.hostName.c_str(), e.what());
            // Don't wait for a silent server again for every further controller.
            if (looker->status() == NSLooker::TIMED_OUT) break;
        }
    }
    return answers;
}

// The option -s may give a short name or an address, which DNS servers don't know.
DcRecord underItsDnsName(DcRecord dc) {
    const bool isFullName = dc.hostName.find('.') != std::string::npos &&
                            !listContains(dc.addresses, dc.hostName, Case::exact);
    if (!isFullName && !dc.reportedName.empty()) dc.hostName = dc.reportedName;
    return dc;
}

struct Questions {
    Background<size_t> controllers;
    Background<AddressAnswers> addresses;
};

std::vector<Questions> askAllServers() {
    const std::string& domain = settings().domain;
    std::vector<DcRecord> dcs;
    // Controllers without a known address are left out, as there would be nothing to compare an
    // answer with.
    for (const auto& [name, dc] : controllersOfDomain())
        if (!dc.addresses.empty()) dcs.push_back(underItsDnsName(dc));
    std::vector<Questions> servers;
    const Indentation ofTheServer;
    for (const auto& [address, server] : dnsServerTable()) {
        if (server.verdict == DnsVerdict::dead) continue;
        // The jobs capture copies of the record, the domain and the controllers, so they don't
        // depend on this function's local variables or on later changes to the tables.
        servers.push_back(
            {Background<size_t>([server, domain] { return countControllers(server, domain); }),
             Background<AddressAnswers>([server, dcs] { return compareAddresses(server, dcs); })});
    }
    return servers;
}

struct Comparison {
    size_t servers = 0;
    size_t serversWithList = 0;
    size_t lookups = 0;
    size_t lookupsAnswered = 0;
    bool mismatch = false;
};

Comparison compareServers() {
    Comparison result;
    size_t listSize = 0;
    // `askAllServers` has created the jobs for all servers before the first result is collected
    // here, so one slow server doesn't delay the questions to the others.
    for (const Questions& server : askAllServers()) {
        ++result.servers;
        if (const size_t size = server.controllers.get(); size > 0) {
            ++result.serversWithList;
            // Compares with the last server that had a list. Sizes 4, 0, 4 match, because the zero
            // is skipped; 4 and 5 don't.
            if (listSize != 0 && size != listSize) {
                diagLine("list size mismatch!\n");
                result.mismatch = true;
                // One difference settles the result. The counts then cover only the servers seen
                // so far and are no longer complete.
                break;
            }
            listSize = size;
        }
        const AddressAnswers& addresses = server.addresses.get();
        result.lookups += addresses.asked;
        result.lookupsAnswered += addresses.answered;
        if (addresses.mismatch) result.mismatch = true;
    }
    return result;
}

}  // namespace

void checkDnsSymmetry() {
    const Indentation deeper;
    Test test("DNSSYM", "Check DNS server symmetry");
    const Comparison result = compareServers();
    // Passing needs no mismatch, at least one list and at least one resolved controller. Servers
    // that fall short of the others bring warnings only.
    if (!result.mismatch && result.serversWithList > 0 && result.lookupsAnswered > 0) {
        if (result.serversWithList < result.servers)
            test.warn({"Some DNS servers can not get srv list from domain."});
        if (result.lookupsAnswered < result.lookups)
            test.warn({"Some DNS servers not able to look up DC."});
        return;
    }
    test.fail();
    if (result.serversWithList == 0) test.addComments({"NO DNS can return srv list."});
    // The mismatch is tested first because it may have ended the collection early. A count of zero
    // look-ups could then just mean that the answers weren't collected.
    if (result.mismatch)
        test.addComments({"Not all the configured DNS servers are serving the same names.",
                          "I.e. they are not duplicates of each other."});
    else if (result.lookupsAnswered == 0)
        test.addComments({"Can not resolve at least one DC to IP address."});
    commentDnsServerTable(test);
}

}  // namespace preflint
