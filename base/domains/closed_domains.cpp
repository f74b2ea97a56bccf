/*
 * Decides whether a domain is closed by joining two sources: the configured lists and a saved set
 * of domains whose trusts are gone. That set is read from its setting on first use, then kept in
 * memory as a snapshot, and recordTrusts replaces and saves it after a search for trusts. The
 * digest covers the same inputs, so a caller can compare two digests instead of the lists
 * themselves.
 */
#include "base/domains/closed_domains.h"

#include <algorithm>
#include <optional>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/snapshot.h"
#include "base/foundation/text.h"
#include "base/locate/exclusions.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

// Its value is the names of the domains, separated by blanks.
constexpr char GONE_SETTING[] = "trusts.gone";

// The lists that say which domains are excluded.
constexpr const char* LIST_KEYS[] = {PN::QUORAD_EXCLUDED_DOMAINS,
                                     PN::QUORAD_LDAP_TRUST_EXCLUDED_DOMAINS,
                                     PN::QUORAD_INCLUDED_DOMAINS};

using Names = std::set<std::string>;

Names loadGoneTrusts() {
    const std::vector<std::string> names = tokenize(loadSettingWithDefault(GONE_SETTING, ""), " ");
    return {names.begin(), names.end()};
}

Snapshot<Names>& goneTrusts() {
    static auto& names = *new Snapshot<Names>(loadGoneTrusts());
    return names;
}

}  // namespace

// The set holds names in upper case, so the argument is raised to match.
bool isTrustGone(std::string_view domain) { return goneTrusts().get()->contains(upper(domain)); }

bool isClosedDomain(std::string_view domain) {
    // The joined domain is tested first, so neither a recorded loss of trust nor a configured list
    // can close it.
    return !equalNoCase(domain, joinedDomainName()) &&
           (isTrustGone(domain) || isDomainBlocked(domain));
}

bool excludesDomains() {
    return Props().getBool(PN::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY,
                           defaults::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY) ||
           std::ranges::any_of(LIST_KEYS, [](const char* key) {
               // A list of included domains counts too, since naming some domains shuts out the
               // others.
               return !Props().getTrustedValueList(key)->empty();
           });
}

void recordTrusts(const Names& gone, const Names& found) {
    const auto before = goneTrusts().get();
    Names names = *before;
    names.insert(gone.begin(), gone.end());
    // Removing the found names last lets a trust that was found win over one reported gone. From
    // {A, B} with gone {C} and found {A, C}, the result is {B}.
    std::erase_if(names, [&](const std::string& name) { return found.contains(name); });
    // An unchanged set ends here, which spares the log line and the write to the setting.
    if (names == *before) return;
    const std::string text = joinStrings(names, " ");
    LOG(logger, INFO, "The trusts to these domains are gone: %s",
        text.empty() ? "(none)" : text.c_str());
    goneTrusts().set(std::move(names));
    saveSetting(GONE_SETTING, text, SettingAccess::open, /*retryOnFailure=*/true);
}

std::string closedDomainsDigest() {
    std::string text = boolToString(Props().getBool(PN::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY,
                                                    defaults::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY));
    // The blank line before each list marks where it starts, so moving a name from the excluded to
    // the included list changes the text. The gone names come from a sorted set, so the order in
    // which they were recorded doesn't matter.
    for (const char* key : LIST_KEYS)
        text += "\n\n" + joinStrings(*Props().getTrustedValueList(key), "\n");
    for (const std::string& name : *goneTrusts().get()) text += "\n" + name;
    return Guid::generateByName({}, text).toString();
}

}  // namespace zorv
