/*
 * Splits typed names into an account and a domain, and applies the configured lists of blocked
 * suffixes and prefixes. A full name is tried as a DN, then as a UPN, then as a prefixed name, and
 * what fits none of these stays whole with an empty domain. The UPN and prefix readers try one
 * separator after another until the domain part is recognised, because account names may contain
 * the same characters. crackName adds the SPN form and fills in the joined domain, while
 * resolveNtlmName goes the other way and puts a prefix before a bare name.
 */
#include "base/domains/name_parsing.h"

#include "base/domains/ad_names.h"
#include "base/domains/alt_upn.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/domains/spn_name.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/locate/exclusions.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr char DEFAULT_NTLM_SEPARATORS[] = "+/\\";

// The excluded list is tested first, so a name on both lists is refused. An empty included list
// permits what isn't excluded, but a single entry in it refuses the names that it doesn't hold.
bool isRefusedByLists(std::string_view text, const char* excludedKey, const char* includedKey) {
    const std::string name = lower(text);
    if (listContains(*Props().getTrustedValueList(excludedKey), name, Case::ignored)) {
        LOG(logger, DEBUG, "Upn blocked: %s (in black list)", name.c_str());
        return true;
    }
    const ValueListPtr included = Props().getTrustedValueList(includedKey);
    if (included->empty() || listContains(*included, name, Case::ignored)) return false;
    LOG(logger, DEBUG, "Upn blocked: %s (not in white list)", name.c_str());
    return true;
}

bool isJoinedNtlmName(std::string_view name) {
    return equalNoCase(name, ntlmDomainMap().getNtlmDomain(joinedDomainName()));
}

// Whether the prefix of "DOMAIN\account" is blocked. The joined domain never is: each list of
// included names has only one of its two names, and would refuse the other.
bool isPrefixBlocked(std::string_view domain) {
    if (isJoinedNtlmName(domain) || equalNoCase(domain, joinedDomainName())) return false;
    return isNtlmBlocked(domain) || isDomainBlocked(domain);
}

// Returns both names of a domain given by either one. The text is tried as an NTLM name first,
// then as a DNS name. An unknown text comes back as the NTLM name with an empty DNS name, which
// parseQualifiedName takes as a sign to look further.
DomainNames findDomainNames(const std::string& domain) {
    const NtlmDomainMap& map = ntlmDomainMap();
    if (domain.empty()) {
        const std::string joined = joinedDomainName();
        return {map.getNtlmDomain(joined), joined};
    }
    if (std::string dns = map.getADDomain(domain); !dns.empty()) return {domain, std::move(dns)};
    if (std::string ntlm = map.getNtlmDomain(domain); !ntlm.empty())
        return {std::move(ntlm), domain};
    LOG(logger, DEBUG, "parseDomain: unknown domain name: %s", domain.c_str());
    return {domain, ""};
}

SplitName splitName(std::string_view fullName) {
    // A DN must be caught first, since its values may contain "@" or a separator. It stays whole
    // as the name, and only the domain is derived from it.
    if (DN::isDN(fullName)) return {std::string(fullName), DN::domainFromDN(fullName)};
    if (auto upn = splitUpn(fullName, Blocking::ignore)) return *upn;
    if (auto qualified = parseQualifiedName(fullName, Blocking::ignore))
        return {qualified->name, qualified->domain.dns};
    return {std::string(fullName), ""};
}

SplitName parseNameOrSpn(std::string_view fullName) {
    try {
        return parseName(fullName);
    } catch (const ZORVException&) {
        // The SPN form is tried only after the ordinary reading has thrown. If it doesn't fit
        // either, the bare throw passes on the first exception, which tells more about the typed
        // name.
        const std::optional<SpnName> spn = parseSpn(fullName);
        if (!spn) throw;
        return {spn->shortprincname, spn->realm.empty() ? spn->domain : spn->realm};
    }
}

}  // namespace

// The result is a set of characters, each of which separates on its own, and not one long
// separator. The first property with a value wins.
std::string getNtlmSeparators() {
    for (const char* key : {PN::QUORAD_NTLM_SEPARATORS, PN::AUTO_SCHEMA_SEPARATOR})
        if (std::string separators = Props().getProperty(key); !separators.empty())
            return separators;
    return DEFAULT_NTLM_SEPARATORS;
}

// Names are written with the first character of the set, which is "+" by default.
std::string getNtlmSeparator() { return getNtlmSeparators().substr(0, 1); }

bool isUpnBlocked(std::string_view suffix) {
    return isRefusedByLists(suffix, PN::QUORAD_EXCLUDED_UPN_SUFFIXES,
                            PN::QUORAD_INCLUDED_UPN_SUFFIXES);
}

bool isNtlmBlocked(std::string_view ntlmDomain) {
    return !isJoinedNtlmName(ntlmDomain) &&
           isRefusedByLists(ntlmDomain, PN::QUORAD_EXCLUDED_NTLM_DOMAINS,
                            PN::QUORAD_INCLUDED_NTLM_DOMAINS);
}

bool inNtlmAuthList(std::string_view domain) {
    const ValueListPtr listed = Props().getValueList(PN::PAM_NTLM_AUTH_DOMAINS);
    for (const std::string& entry : *listed) {
        // Only the entry is raised, so `domain` must already be in upper case to match.
        if (upper(entry) != domain) continue;
        LOG(logger, DEBUG, "Found domain in Ntlm Auth List: %s", std::string(domain).c_str());
        return true;
    }
    return false;
}

std::optional<SplitName> splitUpn(std::string_view fullName, Blocking blocking) {
    for (size_t at = fullName.rfind('@'); at != fullName.npos && at > 0;
         at = fullName.rfind('@', at - 1)) {
        const std::string suffix(fullName.substr(at + 1));
        if (suffix.empty()) continue;
        // A blocked suffix ends the search with an exception, so a longer suffix further left
        // can't get the name through.
        if (blocking == Blocking::refuse && isUpnBlocked(suffix))
            throw BaseException("Upn suffix is blocked: " + suffix, result::NAME_BLOCKED);
        // The alternate suffixes are asked first, because isKnownDomain may need DNS.
        if (isAltUpnSuffix(suffix) || isKnownDomain(suffix, blocking))
            return SplitName{std::string(fullName.substr(0, at)), suffix};
    }
    return std::nullopt;
}

DomainNames parseDomain(std::string_view domain, Blocking blocking) {
    const std::string name(domain);
    // An empty name stands for the joined domain, so it skips the check.
    if (blocking == Blocking::refuse && !name.empty() && isPrefixBlocked(name))
        throw BaseException("Domain is blocked: " + name, result::NAME_BLOCKED);
    DomainNames names = findDomainNames(name);
    LOG(logger, TRACE, "O:parseDomain ntlmDomain=%s adDomain=%s", names.ntlm.c_str(),
        names.dns.c_str());
    return names;
}

std::optional<QualifiedName> parseQualifiedName(std::string_view fullName, Blocking blocking) {
    const std::string separators = getNtlmSeparators();
    // Goes from the first separator to the right, and each prefix includes the earlier separators.
    // With the default set, "a+b\joe" is tried as domain "a" with account "b\joe", then as "a+b"
    // with "joe". A separator in front would leave the domain empty and ends the search.
    for (size_t at = fullName.find_first_of(separators); at != fullName.npos && at > 0;
         at = fullName.find_first_of(separators, at + 1)) {
        DomainNames domain = parseDomain(fullName.substr(0, at), blocking);
        // Only a DNS name proves that the prefix is a domain; the NTLM name is filled in even for
        // unknown text.
        if (!domain.dns.empty())
            return QualifiedName{std::string(fullName.substr(at + 1)), std::move(domain)};
    }
    return std::nullopt;
}

SplitName parseName(std::string_view fullName) {
    SplitName parts = splitName(fullName);
    LOG(logger, TRACE, "parseName: original=%s name=%s domain=%s", std::string(fullName).c_str(),
        parts.name.c_str(), parts.domain.c_str());
    return parts;
}

CrackedName crackName(std::string_view fullName) {
    const SplitName parts = parseNameOrSpn(fullName);
    const bool hasDomain = !parts.domain.empty();
    // An alternate suffix stays in `domain` but doesn't count as specified, since it names no
    // single domain. With "mil" as such a suffix, "joe@mil" gives the domain "mil" and specified
    // false; plain "joe" gives the joined domain, also with false.
    CrackedName cracked{parts.name, hasDomain ? parts.domain : joinedDomainName(),
                        hasDomain && !isAltUpnSuffix(parts.domain)};
    LOG(logger, TRACE, "ADAgent::crackName: name=%s cn=%s domain=%s specified=%s",
        std::string(fullName).c_str(), cracked.name.c_str(), cracked.domain.c_str(),
        cracked.specified ? "yes" : "no");
    return cracked;
}

std::string resolveNtlmName(std::string_view name, std::string_view domain) {
    const ADNames names(name);
    if (const auto reason = names.isBlocked()) throw BaseException(*reason, result::NAME_BLOCKED);
    // A name is bare when its one possible reading is a sam name. Others are returned without a
    // new prefix.
    const bool isBare = names.forms().size() == 1 && names.findType(NameType::sam);
    if (!isBare) return names.name();
    // An empty `domain` yields the joined domain's NTLM name, so "joe" becomes "CORP+joe" if that
    // is CORP and the separators are the default. For an unknown domain the given text itself
    // becomes the prefix.
    return parseDomain(domain, Blocking::ignore).ntlm + getNtlmSeparator() + names.name();
}

}  // namespace zorv
