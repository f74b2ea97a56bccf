/*
 * Fetches a controller's root entry over LDAP and copies the names in it to a RootDse, telling the
 * diagnostics on the way. The addresses are tried in order: an exception leads to the next one,
 * and the first read that returns ends the search, even if it found no domain. The sites come from
 * a separate ping at the end of that read.
 */
#include "preflint/root_dse.h"

#include <algorithm>
#include <chrono>
#include <exception>

#include "base/foundation/dn.h"
#include "base/foundation/text.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/site_info.h"
#include "preflint/diagnostics.h"

namespace preflint {
namespace {

using namespace zorv;

constexpr std::chrono::seconds PING_TIMEOUT{5};

constexpr struct {
    const char* title;
    const char* attribute;
} LEVELS[] = {
    {"domainFunctionality:           ", "domainFunctionality"},
    {"forestFunctionality:           ", "forestFunctionality"},
    {"domainControllerFunctionality: ", "domainControllerFunctionality"},
};

// One level that is present is enough to make this false; the missing ones are then printed as -1.
bool lacksFunctionalLevels(const ADObject& object) {
    return std::ranges::none_of(
        LEVELS, [&](const auto& level) { return object.hasValue(level.attribute); });
}

// The number is printed in any case and the name only for two values: 0 gives "0 =
// (DS_BEHAVIOR_WIN2000)", 7 gives "7".
std::string functionalLevelText(const ADObject& object, const char* attribute) {
    const int level = object.getInt(attribute, -1);
    const char* name = level == 0   ? " = (DS_BEHAVIOR_WIN2000)"
                       : level == 2 ? " = (DS_BEHAVIOR_WIN2003)"
                                    : "";
    return std::to_string(level) + name;
}

void readInto(RootDse& rootDse, const std::string& host, const std::string& address) {
    diagLine("Anonymous LDAP bind to %s\n", host.c_str());
    LDAPBinding server;
    server.openConnection(address);
    diagLine("Retrieve DC root object\n");
    const ADObject object = server.fetch({});
    diagLine("Domain Controller: %s\n", host.c_str());
    rootDse.hostName = object.getString("dnsHostName");
    rootDse.noFunctionalLevels = lacksFunctionalLevels(object);
    rootDse.forest = DN::domainFromDN(object.getString("rootDomainNamingContext"));
    rootDse.domain = lower(DN::domainFromDN(object.getString("defaultNamingContext")));
    diagLine("Domain Name:            %s\n", rootDse.domain.c_str());
    diagLine("isGlobalCatalogReady:   %s\n", object.getString("isGlobalCatalogReady").c_str());
    if (!rootDse.noFunctionalLevels)
        for (const auto& [title, attribute] : LEVELS)
            diagLine("%s%s\n", title, functionalLevelText(object, attribute).c_str());

    // Only an LDAP ping: `getDCInfo` would scan the ports again.
    const auto ping = [&] { return loadSiteInfoForDC({}, address, Deadline::after(PING_TIMEOUT)); };
    // The deadline is made inside the lambda, so the second ping has 5 seconds of its own and both
    // take 10 at most. If neither gets an answer, the sites stay empty, which is not counted as a
    // failure.
    auto info = ping();
    if (!info) info = ping();
    if (info) {
        rootDse.dcSite = info->siteName1;
        rootDse.clientSite = info->siteName2;
    }
}

}  // namespace

RootDse readRootDse(const std::string& host, const std::vector<std::string>& addresses) {
    RootDse rootDse;
    for (const std::string& address : addresses) {
        try {
            readInto(rootDse, host, address);
            // This also clears the message that an earlier address left when it threw.
            rootDse.failure = rootDse.domain.empty() ? "it names no domain" : "";
            break;
        } catch (const std::exception& e) {
            diagLine("exception reading root dse %s\n", e.what());
            rootDse.failure = e.what();
        }
    }
    return rootDse;
}

}  // namespace preflint
