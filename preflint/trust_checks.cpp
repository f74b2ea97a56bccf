#include "preflint/trust_checks.h"

#include <chrono>
#include <memory>
#include <set>
#include <string>
#include <tuple>

#include "base/binding/ad_binding.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/ldap/errors.h"
#include "preflint/ad_group.h"
#include "preflint/cli_kelutils.h"
#include "preflint/diagnostics.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

// Returns a connected binding to the domain. On failure it reports a failed test TRUST and returns
// null.
std::unique_ptr<ADBinding> logOn() {
    const PrecheckSettings& run = settings();
    try {
        const CredentialChoice choice =
            DetermineCredentials({run.user, run.password}, run.domain, Prompting::yes);
        const ADTarget target{.domain = run.domain, .server = run.serverName, .site = run.siteName};
        auto binding = choice.cacheName.empty()
                           ? std::make_unique<ADBinding>(target, choice.user, choice.password)
                           : std::make_unique<ADBinding>(target, choice.cacheName);
        binding->connect();
        return binding;
    } catch (const ZORVException& e) {
        Test test("TRUST", "Prepare binding for trust domains check");
        test.fail({"Failed to authenticate to the domain.", e.what()});
        diagLine("Please check if the correct password was supplied: %s\n", e.what());
        return nullptr;
    }
}

ADObjectList search(ADBinding& login, const std::string& domain, bool globalCatalog) {
    ADBinding binding({.domain = domain, .globalCatalog = globalCatalog}, login);
    binding.setSearchTimeout(std::chrono::seconds(
        Props().getTime(PN::QUORAD_LDAP_TRUST_TIMEOUT, 's', defaults::QUORAD_LDAP_TRUST_TIMEOUT)));
    return binding.search(
        {.filter = "(objectCategory=trustedDomain)",
         .attributes = {"objectCategory", "cn", "securityIdentifier", "trustAttributes",
                        "trustDirection", "trustType", "flatName"}});
}

constexpr const char* CONSEQUENCE[] = {"Some forest and domain trust",
                                       "relationships may be unavailable"};

void reportUnavailable(const std::string& domain) {
    Test test("TRUST", "Find the domains that " + domain + " trusts");
    test.warn();
    test.comment("%s unavailable. %s", domain.c_str(), CONSEQUENCE[0]);
    test.addComments({CONSEQUENCE[1]});
}

ADObjectList searchTrustedDomains(ADBinding& login, const std::string& domain) {
    try {
        try {
            return search(login, domain, true);
        } catch (const ZORVException& e) {
            if (!isConnectionFailure(e)) throw;
        }
        ADObjectList found = search(login, domain, false);
        diagLine("%s GC unavailable. %s %s\n", domain.c_str(), CONSEQUENCE[0], CONSEQUENCE[1]);
        return found;
    } catch (const ZORVException& e) {
        diagLine("%s unavailable: %s\n", domain.c_str(), e.what());
        reportUnavailable(domain);
        return {};
    }
}

// Returns whether a controller of the domain has answered.
bool runTrustedDomainGroup(const std::string& domain) {
    diagLine("Trust Domain Diagnostics:%s\n", domain.c_str());
    PrecheckSettings& run = settings();
    run.domain = domain;
    run.serverName.clear();
    run.forestName.clear();
    run.siteName.clear();
    run.checkTrusts = run.noFunctionalLevels = run.partialScan = false;
    run.selectedDc = nullptr;
    runAdGroup();
    return run.selectedDc != nullptr;
}

// Checks the domains that `domain` trusts. `visited` holds those already checked, in upper case.
void walkTrusts(ADBinding& login, const std::string& domain, std::set<std::string>& visited) {
    constexpr unsigned FOREST_TRANSITIVE = 8;
    for (const ADObject& trust : searchTrustedDomains(login, domain)) {
        const std::string name = upper(trust.getString("cn"));
        if (name.empty() || !visited.insert(name).second) continue;
        const bool answers = runTrustedDomainGroup(name);
        if (!(trust.getUInt("trustAttributes", 0) & FOREST_TRANSITIVE)) continue;
        if (answers)
            walkTrusts(login, name, visited);
        else
            reportUnavailable(name);
    }
}

}  // namespace

void runTrustChecks() {
    const std::unique_ptr<ADBinding> login = logOn();
    if (!login) return;
    PrecheckSettings& run = settings();
    const auto state = [&] {
        return std::tie(run.selectedDc, run.noFunctionalLevels, run.forestName, run.siteName,
                        run.partialScan, run.domain, run.serverName, run.checkTrusts);
    };
    const std::tuple<DcRecord*, bool, std::string, std::string, bool, std::string, std::string,
                     bool>
        before = state();
    std::set<std::string> visited{upper(run.domain)};
    walkTrusts(*login, run.domain, visited);
    state() = before;
}

}  // namespace preflint
