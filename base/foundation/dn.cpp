#include "base/foundation/dn.h"

#include <algorithm>
#include <vector>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/property_syntax.h"
#include "base/foundation/text.h"
#include "safe/text.h"

namespace zorv::DN {

namespace {

constexpr std::string_view SPECIAL_IN_DN = "\\,+=\"<>#;";
// The characters that may follow a backslash in a DN. Older names also escape parentheses and line
// ends.
constexpr std::string_view ESCAPED_IN_DN = " \\,+=\"\r<>#;\n()";
constexpr std::string_view SPECIAL_IN_CANONICAL = "\\/";
constexpr std::string_view SPECIAL_IN_FILTER = "\\*()";

bool isOneOf(std::string_view set, char c) { return set.find(c) != std::string_view::npos; }

std::string escape(std::string_view text, std::string_view special) {
    std::string escaped;
    for (const char c : text) {
        if (isOneOf(special, c)) escaped += '\\';
        escaped += c;
    }
    return escaped;
}

// Control characters have no other form than their numbers (RFC 4514).
std::string escapeControls(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (IsCntrlChar(c))
            escaped += "\\" + bytesToHex({&c, 1});
        else
            escaped += c;
    }
    return escaped;
}

std::string unescape(std::string_view text, std::string_view special) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            plain += text[i];
        } else if (i + 1 < text.size() && isOneOf(special, text[i + 1])) {
            plain += text[++i];
        } else if (i + 2 < text.size() && IsXdigitChar(text[i + 1]) && IsXdigitChar(text[i + 2])) {
            plain += hexToBytes(text.substr(i + 1, 2));
            i += 2;
        } else {
            throw BadDataException("Invalid escape sequence " + std::string(text), 0);
        }
    }
    return plain;
}

// The position of the comma behind the first component, or the end.
size_t endOfComponent(std::string_view dn) {
    size_t i = 0;
    while (i < dn.size() && dn[i] != ',') i += dn[i] == '\\' ? 2 : 1;
    return std::min(i, dn.size());
}

struct Component {
    std::string type;
    std::string_view value;

    bool isDomain() const { return equalNoCase(type, "DC"); }
};

bool isExtended(std::string_view dn) {
    return dn.starts_with('<') && dn.find(';') != std::string_view::npos;
}

std::string_view withoutExtension(std::string_view dn) {
    const size_t end = dn.rfind(">;");
    return end == std::string_view::npos ? dn : dn.substr(end + 2);
}

// Splits a DN into its components; empty when the text is no DN.
std::vector<Component> componentsOf(std::string_view dn) {
    std::vector<Component> components;
    dn = withoutExtension(dn);
    while (!dn.empty()) {
        const size_t end = endOfComponent(dn);
        const size_t equals = dn.find('=');
        if (equals >= end) return {};
        components.push_back({trim(dn.substr(0, equals)), dn.substr(equals + 1, end - equals - 1)});
        dn.remove_prefix(std::min(end + 1, dn.size()));
    }
    return components;
}

// Takes the domain components off the end. "DC=" further in front names DNS zones and their
// records.
std::string takeDomain(std::vector<Component>& components) {
    std::string domain;
    for (; !components.empty() && components.back().isDomain(); components.pop_back())
        domain = std::string(components.back().value) + (domain.empty() ? "" : ".") + domain;
    return domain;
}

std::string domainOfCanonical(std::string_view name) {
    const size_t end = name.find_first_of("/=");
    return end != std::string_view::npos && name[end] == '/' ? std::string(name.substr(0, end))
                                                             : "";
}

}  // namespace

std::string dnFromDomain(std::string_view domain) {
    if (domain.empty()) return {};
    return "DC=" + joinStrings(splitChar(domain, '.'), ",DC=");
}

std::string domainFromDN(std::string_view dn) {
    auto components = componentsOf(dn);
    std::string domain = takeDomain(components);
    if (domain.empty()) domain = domainOfCanonical(dn);
    if (domain.empty())
        throw BadDataException("Malformed DN \"" + std::string(dn) + "\", missing DC= or /", 0);
    return upper(domain);
}

std::string canonicalFromDN(std::string_view dn) {
    auto components = componentsOf(dn);
    std::string canonical = lower(takeDomain(components));
    if (canonical.empty()) throw BadDataException("bad dn format " + upper(dn), 0);
    for (; !components.empty(); components.pop_back())
        canonical += "/" + escapeCanonicalString(unescapeDNString(components.back().value));
    return canonical;
}

bool isDN(std::string_view text) { return containsNoCase(text, "DC="); }

bool isFakeObjDN(std::string_view dn) {
    return dn.find(PN::FOREIGN_USER_DN) != std::string_view::npos ||
           dn.find(PN::AUTO_PRIVATE_GROUP_DN) != std::string_view::npos;
}

std::string extendedDN(const Guid& guid, const SID& sid, std::string_view dn) {
    if (isExtended(dn)) return std::string(dn);
    return guid.toDN() + ";" + (sid.empty() ? "" : sid.toDN() + ";") + std::string(dn);
}

std::string dnFromExtendedDN(std::string_view text) { return std::string(withoutExtension(text)); }

std::string guidFromDN(std::string_view text) {
    constexpr std::string_view PREFIX = "<GUID=";
    if (!isExtended(text) || !text.starts_with(PREFIX)) return {};
    return std::string(text.substr(PREFIX.size(), 2 * Guid::SIZE));
}

std::string cnFromDn(std::string_view dn) {
    const std::string_view component = dn.substr(0, endOfComponent(dn));
    return std::string(component.substr(component.find('=') + 1));
}

std::string parent(std::string_view dn) {
    const size_t end = endOfComponent(dn);
    return std::string(end == dn.size() ? dn : dn.substr(end + 1));
}

std::string renameDN(std::string_view dn, std::string_view newName) {
    if (dn.empty() || newName.empty()) return {};
    return "CN=" + std::string(newName) + std::string(dn.substr(endOfComponent(dn)));
}

std::string escapeDNString(std::string_view value) {
    const size_t first = value.find_first_not_of(' ');
    if (first == std::string_view::npos) return escape(value, " ");
    const size_t end = value.find_last_not_of(' ') + 1;
    return escape(value.substr(0, first), " ") +
           escapeControls(escape(value.substr(first, end - first), SPECIAL_IN_DN)) +
           escape(value.substr(end), " ");
}

std::string unescapeDNString(std::string_view value) { return unescape(value, ESCAPED_IN_DN); }

std::string escapeCanonicalString(std::string_view part) {
    return escape(part, SPECIAL_IN_CANONICAL);
}

std::string unescapeCanonicalString(std::string_view part) {
    return unescape(part, SPECIAL_IN_CANONICAL);
}

std::string escapeLDAPString(std::string_view value) { return escape(value, SPECIAL_IN_FILTER); }

std::string unescapeLDAPString(std::string_view value) {
    return unescape(value, SPECIAL_IN_FILTER);
}

std::string escapeLDAPFilter(std::string_view value) {
    std::string escaped;
    for (const char c : value) {
        if (isOneOf(SPECIAL_IN_FILTER, c)) {
            escaped += {'\\', c};
        } else if (isOneOf(ESCAPED_IN_DN, c) || !IsPrintChar(c)) {
            escaped += "\\" + bytesToHex({&c, 1});
        } else {
            escaped += c;
        }
    }
    return escaped;
}

bool isEscaped(std::string_view text, size_t position) {
    return zorv::isEscaped(text.substr(0, position));
}

}  // namespace zorv::DN
