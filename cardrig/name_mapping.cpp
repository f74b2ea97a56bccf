#include "cardrig/name_mapping.h"

#include <openssl/objects.h>

#include <algorithm>

#include "base/foundation/text.h"

namespace smartcard {
namespace {

using namespace zorv;

constexpr std::string_view ISSUER_MARK = "<I>", SUBJECT_MARK = "<S>";
constexpr std::string_view UID_BY_NUMBER = "OID.0.9.2342.19200300.100.1.1";

// Where Windows and OpenSSL call an attribute differently.
constexpr struct {
    std::string_view inMapping, inCertificate;
} TYPE_NAMES[] = {{"E", "emailAddress"}, {"S", "ST"}};

// Windows writes "OID.2.5.4.97" for an attribute that it has no name for. Like a `NameAttribute`,
// the result is OpenSSL's name for that number, or the number.
std::string certificateType(std::string_view type) {
    constexpr std::string_view NUMBER_MARK = "OID.";
    if (startsWith(type, NUMBER_MARK, Case::ignored)) {
        const std::string number(type.substr(NUMBER_MARK.size()));
        const int known = OBJ_txt2nid(number.c_str());
        return known == NID_undef ? number : OBJ_nid2sn(known);
    }
    for (const auto& names : TYPE_NAMES)
        if (equalNoCase(type, names.inMapping)) return std::string(names.inCertificate);
    return std::string(type);
}

// Windows writes attributes that share one component with a blank between them. Returns the place
// of that blank in `rest`, which begins with the value of a `type`.
size_t endOfValue(const std::string& type, std::string_view rest) {
    const size_t next = rest.find('=');
    if (next == std::string_view::npos) return next;
    const size_t blank = rest.rfind(' ', next);
    if (blank == std::string_view::npos) return blank;
    const std::string_view nextType = rest.substr(blank + 1, next - blank - 1);
    const bool isBoundary = equalNoCase(type, "UID") || equalNoCase(type, "SERIALNUMBER") ||
                            nextType == UID_BY_NUMBER ||
                            (equalNoCase(type, "CN") && nextType == "SERIALNUMBER");
    return isBoundary ? blank : std::string_view::npos;
}

// `rest` begins with a quotation mark. Inside the value, two of them stand for one.
std::string takeQuotedValue(std::string_view& rest) {
    std::string value;
    for (rest.remove_prefix(1); !rest.empty(); rest.remove_prefix(1)) {
        if (rest.front() == '"') {
            rest.remove_prefix(1);
            if (!rest.starts_with('"')) break;
        }
        value += rest.front();
    }
    return value;
}

// A value with a separator in it is quoted, or has a backslash before the separator.
std::string takeValue(const std::string& type, std::string_view& rest,
                      std::string_view separators) {
    if (rest.starts_with('"')) return takeQuotedValue(rest);
    std::string value;
    for (;;) {
        const std::string_view component = rest.substr(0, rest.find_first_of(separators));
        const std::string_view piece = component.substr(0, endOfValue(type, component));
        value += piece;
        rest.remove_prefix(piece.size());
        if (!piece.ends_with('\\') || rest.find_first_of(separators) != 0) return value;
        value.back() = rest.front();
        rest.remove_prefix(1);
    }
}

// Parses a distinguished name. Returns an empty name when `text` is malformed.
DistinguishedName parseName(std::string_view text, std::string_view separators) {
    DistinguishedName name;
    for (size_t start; (start = text.find_first_not_of(separators)) != std::string_view::npos;) {
        const size_t equals = text.find('=', start);
        if (equals == std::string_view::npos) return {};
        const std::string type = certificateType(trim(text.substr(start, equals - start)));
        text.remove_prefix(equals + 1);
        name.push_back({type, takeValue(type, text, separators)});
    }
    return name;
}

bool isSameName(const DistinguishedName& mapped, const DistinguishedName& certified) {
    const auto isSame = [](const NameAttribute& a, const NameAttribute& b) {
        return equalNoCase(a.type, b.type) && equalNoCase(a.value, b.value);
    };
    return !mapped.empty() && std::ranges::equal(mapped, certified, isSame);
}

std::string withCommas(const DistinguishedName& name) {
    std::vector<std::string> parts;
    for (const NameAttribute& attribute : name)
        parts.push_back(attribute.type + "=" + attribute.value);
    return joinStrings(parts, ",");
}

}  // namespace

bool mappingMatches(std::string_view mapping, const Certificate& certificate) {
    const size_t subject = mapping.find(SUBJECT_MARK);
    // A value without "<I>" and "<S>" is a subject in OpenSSL's form.
    if (subject == std::string_view::npos)
        return mapping.starts_with('/') &&
               isSameName(parseName(mapping, "/,"), certificate.subjectAttributes());
    const std::string_view before = mapping.substr(0, subject);
    const size_t issuer = before.find(ISSUER_MARK);
    if (issuer != std::string_view::npos &&
        !isSameName(parseName(before.substr(issuer + ISSUER_MARK.size()), ","),
                    certificate.issuerAttributes()))
        return false;
    return isSameName(parseName(mapping.substr(subject + SUBJECT_MARK.size()), ","),
                      certificate.subjectAttributes());
}

std::string mappingOf(const Certificate& certificate) {
    return "X509:<I>" + withCommas(certificate.issuerAttributes()) + "<S>" +
           withCommas(certificate.subjectAttributes());
}

}  // namespace smartcard
