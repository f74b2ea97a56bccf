/*
 * Examines the host itself: its addresses and names, the SSH daemon on its loopback address, and
 * the syntax of /etc/hosts. `whatSsh` gathers the names and addresses first, then identifies the
 * daemon by its banner and starts a further script only for OpenSSH. The collected names and
 * addresses are stored in the settings. Errors in reading interfaces, banner or file end up in the
 * diagnostics and don't stop the run.
 */
#include "preflint/local_checks.h"

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/text.h"
#include "base/system/host_names.h"
#include "base/system/local_interfaces.h"
#include "base/system/netif.h"
#include "preflint/diagnostics.h"
#include "preflint/scripts.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

constexpr const char* SSH_ADDRESS = "127.0.0.1:22";

std::vector<std::string> interfaceAddresses() {
    std::vector<std::string> addresses;
    try {
        for (const LocalInterface& interface : getLocalInterfaces(InterfaceState::up, false))
            addresses.push_back(interface.address.toString());
    } catch (const std::exception& e) {
        // Addresses gathered before the failure are still returned; a failure at the start gives
        // an empty list.
        diagLine("Problem retrieving IP addresses:%s\n", e.what());
    }
    return addresses;
}

// Returns the name of `address` from a reverse look-up, or an empty name when that fails.
std::string nameOfAddress(const std::string& address) {
    try {
        // Needs the UDP looker, which `ipDiagnostics` checks before it calls this.
        const HostentPtr host = settings().dnsUdpLooker->lookupPtr(address, true);
        return host ? host->name : "";
    } catch (const std::exception&) {
        return {};
    }
}

// What is wrong with a line of /etc/hosts; null when it is correct.
const char* faultOf(std::string_view line) {
    constexpr std::string_view BLANKS = " \t";
    // The line must hold something other than blanks, or the search finds nothing and the prefix
    // to remove would be longer than the line. `checkHostsFile` skips blank lines beforehand.
    line.remove_prefix(line.find_first_not_of(BLANKS));
    // Skips the digits and dots of the address. A line with nothing but an address has no other
    // character, and `min` then limits the removal to its whole length.
    line.remove_prefix(std::min(line.find_first_not_of("1234567890."), line.size()));
    if (line.empty()) return "Name after IP address expected";
    const size_t name = line.find_first_not_of(BLANKS);
    if (name == line.npos) return "Name expected";
    line.remove_prefix(name);
    const size_t dot = line.find('.');
    if (dot == line.npos) return "Canonical name missing";
    // The first name must contain the first dot. In `web web.example.com` the blank at 3 comes
    // before the dot at 7, which is a fault; `web.example.com web` is correct. A single full name
    // has no blank, and the search result is then larger than any position.
    if (line.find_first_of(BLANKS) < dot)
        return "Canonical name in wrong position (should be first)";
    return nullptr;
}

}  // namespace

void whatSsh() {
    ipDiagnostics();
    const std::string banner = findLocalSshBanner();
    const bool isOpenSsh = banner.find("OpenSSH") != banner.npos;
    {
        Test test("WHATSSH", "Is this an SSH that Velmora Halvard Agent works well with");
        if (banner.empty()) {
            test.note({"No SSH daemon running on this computer."});
        } else if (!isOpenSsh) {
            test.warn({"There is an SSH, other than OpenSSH, running on this computer."});
            test.comment("It says it is %s.", banner.c_str());
            test.addComments({"We are not sure if this is supported by Velmora Halvard."});
        }
    }
    // The block above ends WHATSSH before the script starts. An empty banner doesn't contain
    // OpenSSH, so nothing is run without a daemon.
    if (isOpenSsh) runCheckScript("sshcheck.sh");
}

void ipDiagnostics() {
    PrecheckSettings& run = settings();
    // No looker means that no DNS server was chosen. The settings then receive neither addresses
    // nor names from here.
    if (!run.dnsUdpLooker) return;
    diagLine("IP Diagnostics\n");
    diagLine("Local host name: %s\n", shortLocalHostName().c_str());
    bool hasName = false;
    for (const std::string& address : interfaceAddresses()) {
        run.localAddresses.insert(address);
        diagLine("Local IP Address: %s\n", address.c_str());
        spinnerStep();
        const std::string name = nameOfAddress(address);
        if (name.empty()) {
            diagLine("Not found in DNS!Make sure it is in Reverse Lookup Zone.\n");
            continue;
        }
        hasName = true;
        run.hostNames.insert(name);
        diagLine("FQDN host name:%s\n", name.c_str());
    }
    const std::string fullName = fullLocalHostName();
    // The system's own name is added even if reverse look-ups found others; it may differ from
    // them.
    run.hostNames.insert(fullName);
    if (!hasName)
        diagLine("FQDN host name:%s%s\n", fullName.c_str(),
                 fullName.find('.') == fullName.npos ? " (domain missing?)" : "");
}

std::string findLocalSshBanner() {
    const Indentation deeper;
    diagLine("look for local ssh server - ");
    try {
        NetAddr address;
        address.init(NetAddr::IPv4, SSH_ADDRESS);
        BSDSockets connection;
        connection.connect(address, SOCK_STREAM);
        char buffer[4096];
        // Reads once, at most 4096 bytes, and the view covers just the bytes received, so no
        // terminating zero is needed.
        const std::string_view received(buffer, connection.recv(buffer, sizeof buffer));
        // Keeps the first line without its line end, whether that is a line feed alone or preceded
        // by a carriage return.
        const std::string banner = substringBefore(substringBefore(received, "\n"), "\r");
        diagMore("found  %s\n", banner.c_str());
        return banner;
    } catch (const std::exception&) {
        diagMore(" exception\n");
        // A refused connection ends here too, so callers take an empty banner to mean that no
        // daemon is running.
        return {};
    }
}

void checkHostsFile() {
    try {
        bool isCorrect = true;
        int number = 0;
        for (const std::string& line : splitChar(readFile("/etc/hosts"), '\n')) {
            // Counted before comments and blank lines are skipped, so that these are included in
            // the reported number.
            ++number;
            const std::string text = trim(line);
            if (text.empty() || text[0] == '#') continue;
            // Gets the untrimmed line, which is why `faultOf` removes leading blanks itself and
            // can meet trailing ones after an address.
            const char* fault = faultOf(line);
            if (!fault) continue;
            isCorrect = false;
            diagLine("/etc/hosts, line %d: %s\n", number, fault);
        }
        if (isCorrect) diagLine("/etc/hosts: Syntax OK\n");
    } catch (const std::exception& e) {
        diagLine("While reading /etc/hosts: %s\n", e.what());
    }
}

}  // namespace preflint
