/*
 * Answers questions about a domain from three sources: the facts of the joined domain, a snapshot
 * of the domain list, and the KDC lookup. The joined domain and the list are consulted first, and
 * the lookup is left for names that they don't settle. Several answers have a third state for
 * "can't tell", which callers must not confuse with "no".
 */
#include "base/domains/domain_queries.h"

#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/locate/exclusions.h"
#include "base/locate/service_records.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

bool isJoinedDomain(std::string_view domain) { return equalNoCase(domain, joinedDomainName()); }

// Keeps a failed lookup apart from a negative one: an exception gives nothing, while a missing or
// empty server list gives false.
std::optional<bool> hasKdcs(const std::string& domain) {
    try {
        const std::optional<ServerList> kdcs = PropLookup(ServiceType::kdc, domain);
        return kdcs && !kdcs->empty();
    } catch (const ZORVException&) {
        return std::nullopt;
    }
}

}  // namespace

bool isBlockedName(const ZORVException& error) {
    // Casting the address yields null for another exception type, where casting the reference
    // would throw.
    return dynamic_cast<const BaseException*>(&error) && error.rc() == result::NAME_BLOCKED;
}

bool isOutBoundTrust(std::string_view domain, bool otherwise) {
    if (domain.empty() || isJoinedDomain(domain)) return false;
    const DomainListPtr domains = getDomainList();
    // A refresh that found no outbound trust settles the question, so even an unlisted domain gets
    // false here and not `otherwise`. The state `unknown` proves nothing and goes on to the entry.
    if (domains->empty() || domains->outboundTrusts() == OutboundTrusts::none) return false;
    const DomainInfo* entry = domains->find(domain);
    // A two-way trust is not outbound in this sense, as the other side trusts the joined domain
    // too.
    return entry ? entry->trustDirection == TrustDirection::outbound : otherwise;
}

Foreign isForeignDomain(std::string_view domain) {
    if (domain.empty()) return Foreign::unknown;
    if (isJoinedDomain(domain)) return Foreign::no;
    const DomainListPtr domains = getDomainList();
    if (const DomainInfo* entry = domains->find(domain))
        return entry->foreign ? Foreign::yes : Foreign::no;
    LOG(logger, DEBUG, "isForeignDomain: Domain %s not in map", std::string(domain).c_str());
    return Foreign::unknown;
}

bool isOutsideOurForest(std::string_view domain) {
    const Foreign answer = isForeignDomain(domain);
    if (answer != Foreign::unknown) return answer == Foreign::yes;
    const JoinedDomainPtr joined = joinedDomain();
    // With no joined domain or an empty list there is nothing to judge an unlisted name by, so it
    // isn't called foreign.
    if (!joined || domain.empty() || getDomainList()->empty()) return false;
    if (equalNoCase(domain, joined->forest)) return false;
    // The leading dot makes the match end at a label: for the forest CORP.EXAMPLE,
    // NEW.CORP.EXAMPLE lies below it but MYCORP.EXAMPLE does not.
    return !endsWith(domain, "." + joined->forest, Case::ignored) ||
           !Props().getBool(PN::QUORAD_LDAP_TRUST_ENABLED, defaults::QUORAD_LDAP_TRUST_ENABLED);
}

bool isKnownDomain(std::string_view domain, Blocking blocking) {
    // This comes before the test for a started agent, so a blocked name is refused during start-up
    // as well.
    if (blocking == Blocking::refuse && isDomainBlocked(domain))
        throw BaseException("domain name is blocked: " + std::string(domain), result::NAME_BLOCKED);
    if (!isStarted()) return true;
    if (domain.empty()) return false;
    // The lookup stands last because it may have to ask DNS.
    return isJoinedDomain(domain) || getDomainList()->find(domain) || isDNSKnownDomain(domain);
}

std::optional<bool> lookUpDomainInDNS(std::string_view domain) {
    const std::string name(domain);
    // A blocked domain is answered with false before any lookup, so its KDCs are not searched for.
    const std::optional<bool> known = isDomainBlocked(name) ? false : hasKdcs(name);
    if (known != true)
        LOG(logger, DEBUG, "rejecting domain %s.  Blocked, not in DNS or our domain list",
            name.c_str());
    return known;
}

bool isDNSKnownDomain(std::string_view domain) { return lookUpDomainInDNS(domain) == true; }

bool hasPlaceholderSid(std::string_view domain) {
    if (!isStarted()) return false;
    const DomainListPtr domains = getDomainList();
    const DomainInfo* entry = domains->find(domain);
    return entry && entry->sid == placeholderSid();
}

}  // namespace zorv
