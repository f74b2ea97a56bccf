#include "base/domains/ad_names.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/domains/alt_upn.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/domains/spn_name.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

// The position is the number of the `NameType`.
constexpr std::array TYPE_NAMES = {"Unknown", "NTLM", "UPN",       "ALTUPN", "SAMDOM",
                                   "MIT",     "SPN",  "CANONICAL", "FQDN",   "GUID",
                                   "SID",     "SAM",  "SHORT_SPN"};

// "<GUID=", 32 digits and ">".
constexpr size_t GUID_NAME_LENGTH = 39;

bool isHostService(std::string_view service) {
    return equalNoCase(service, "host") ||
           listContains(*Props().getValueList(PN::QUORAD_KRB5_SERVICE_PRINCIPALS, "ftp cifs"),
                        service, Case::ignored);
}

}  // namespace

ADNames::ADNames(std::string_view name) : m_name(name) {
    constexpr std::array STEPS = {&ADNames::parseSpecialForms,  &ADNames::parseServicePrincipal,
                                  &ADNames::parseCanonicalName, &ADNames::parseNtlmName,
                                  &ADNames::parseUpn,           &ADNames::parseAccountName};
    for (const auto step : STEPS) {
        try {
            (this->*step)();
        } catch (const ConfFileException&) {
            // Without the list of blocked names, it is unknown whether this name is blocked.
            throw;
        } catch (const ZORVException& e) {
            if (isBlockedName(e)) recordRefusal(e.what());
        }
        if (m_found) break;
    }
}

void ADNames::parseSpecialForms() {
    if (DN::isDN(m_name)) {
        const std::string domain = DN::domainFromDN(m_name);
        add(NameType::fqdn, m_name, domain);
        if (checkDomain(domain)) m_found = true;
    } else if (m_name.starts_with("<GUID=") && m_name.size() == GUID_NAME_LENGTH) {
        add(NameType::guid, m_name, "");
        m_found = true;
    } else if (startsWith(trim(m_name), "<SID=", Case::ignored)) {
        add(NameType::sid, m_name, "");
        m_found = true;
    }
}

void ADNames::parseServicePrincipal() {
    const std::optional<SpnName> spn = parseSpn(m_name);
    if (!spn) return;
    const std::string& domain = spn->realm.empty() ? spn->domain : spn->realm;
    if (domain.empty()) return add(NameType::shortSpn, m_name, joinedDomainName());
    const bool known = checkDomain(domain);
    add(NameType::spn, spn->withoutRealm, domain);
    if (known && isHostService(spn->service)) m_found = true;
}

void ADNames::parseCanonicalName() {
    const size_t slash = m_name.find('/');
    if (slash == m_name.npos) return;
    const std::string domain = m_name.substr(0, slash);
    if (checkDomain(domain)) add(NameType::canonical, m_name, domain);
}

void ADNames::parseNtlmName() {
    const std::optional<QualifiedName> qualified = parseQualifiedName(m_name, Blocking::refuse);
    if (!qualified) return;
    add(NameType::ntlm, qualified->name, qualified->domain.dns);
    m_found = true;
}

void ADNames::parseUpn() {
    const std::optional<SplitName> upn = splitUpn(m_name, Blocking::refuse);
    if (!upn) return;
    m_found = true;
    if (hasPlaceholderSid(upn->domain)) return add(NameType::mit, m_name, joinedDomainName());
    if (AltUpnDomains alternate = findAltUpnDomains(upn->domain); alternate.where)
        return addAltUpnForms(std::move(alternate.forests));
    const bool upnFirst = equalNoCase(Props().getProperty(PN::QUORAD_KRB5_PRINCIPAL), "upn");
    if (upnFirst) add(NameType::upn, m_name, upn->domain);
    add(NameType::samDom, upn->name, upn->domain);
    if (!upnFirst) add(NameType::upn, m_name, upn->domain);
}

void ADNames::parseAccountName() { add(NameType::sam, m_name, joinedDomainName()); }

// The local forest comes first, the others in the order of their names.
void ADNames::addAltUpnForms(std::vector<std::string> forests) {
    const JoinedDomainPtr joined = joinedDomain();
    std::ranges::sort(forests);
    std::ranges::stable_partition(forests, [&](const std::string& forest) {
        return joined && equalNoCase(forest, joined->forest);
    });
    for (const std::string& forest : forests) add(NameType::altUpn, m_name, forest);
}

void ADNames::add(NameType type, std::string_view name, std::string_view domain) {
    m_forms.push_back(
        {type, std::string(name), std::string(domain), std::exchange(m_blockedReason, {})});
}

// Whether the domain is known. A blocked domain is not, and its refusal is recorded.
bool ADNames::checkDomain(std::string_view domain) {
    try {
        return isKnownDomain(domain, Blocking::refuse);
    } catch (const ConfFileException&) {
        throw;
    } catch (const ZORVException& e) {
        if (isBlockedName(e)) recordRefusal(e.what());
        return false;
    }
}

void ADNames::recordRefusal(const char* reason) {
    m_blockedReason = reason;
    m_found = true;
}

const ADNameForm* ADNames::findType(NameType type) const {
    const auto found = std::ranges::find(m_forms, type, &ADNameForm::type);
    return found == m_forms.end() ? nullptr : &*found;
}

std::optional<std::string> ADNames::isBlocked() const {
    if (m_blockedReason.empty()) return std::nullopt;
    return m_blockedReason;
}

std::string ADNames::toString() const {
    std::string text = "ADNames: " + m_name + (m_forms.empty() ? " Unknown!\n" : "\n");
    for (const ADNameForm& form : m_forms)
        text += "name: " + form.name + " type=" + typeName(form.type) + " domain=" + form.domain +
                (form.blockedReason.empty() ? "\n" : " (blocked)\n");
    return text;
}

const char* ADNames::typeName(NameType type) {
    const auto number = static_cast<size_t>(type);
    return number < TYPE_NAMES.size() ? TYPE_NAMES[number] : "<Not Implemented>";
}

}  // namespace zorv
