#include "base/ldap/names.h"

#include <ldap.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

std::string_view classOf(std::string_view kind) {
    if (kind == PN::AD_CATEGORY_GROUP) return "Group";
    if (kind == PN::AD_CATEGORY_PERSON || kind == PN::AD_CATEGORY_COMPUTER) return "User";
    return "*";
}

bool isExtended(std::string_view text) {
    return text.starts_with('<') && text.find(';') != text.npos;
}

}  // namespace

std::string firstRDN(std::string_view dn) {
    const size_t parentSize = DN::parent(dn).size();
    const std::string_view first =
        parentSize == dn.size() ? dn : dn.substr(0, dn.size() - parentSize - 1);
    const size_t equals = first.find('=');
    if (equals == 0 || equals == first.npos) throw BaseException("bad DN " + std::string(dn), 1);
    return std::string(first);
}

std::string parentDN(std::string_view dn) {
    std::string parent = DN::parent(dn);
    if (dn.starts_with(',') || parent.size() == dn.size()) throw BaseException("bad DN", 1);
    return parent;
}

std::string dnOfExtendedDN(std::string_view text) {
    if (!isExtended(text)) return std::string(text);
    if (text.find(">;") == text.npos) throw BaseException("bad extended DN", 1);
    return DN::dnFromExtendedDN(text);
}

std::string guidPartOfExtendedDN(std::string_view text) {
    if (!isExtended(text)) return std::string(text);
    const size_t start = text.find("<GUID=");
    const size_t end = text.find('>', start);
    if (end == text.npos) throw BaseException("bad extended DN", 1);
    return std::string(text.substr(start, end + 1 - start));
}

std::string makeChildDN(std::string_view parent, std::string_view value, std::string_view type) {
    return std::string(type) + "=" + std::string(value) + "," + std::string(parent);
}

ADObject childDN(const ADObject& parent, std::string_view value, std::string_view type) {
    return ADObject(makeChildDN(parent.dn(), value, type));
}

std::string makeSearchByNameFilter(std::string_view kind, std::string_view attribute,
                                   std::string_view value) {
    const std::string name(attribute);
    const std::string wanted = "(" + name + "=" + DN::escapeLDAPString(value) + "))";
    if (kind == PN::AD_USER)
        return "(&(objectClass=User)(|(objectCategory=Person)(objectCategory=Computer))" + wanted;

    const std::string_view objectClass = classOf(kind);
    if (objectClass == "*" && attribute == PN::AD_SIDHISTORY)
        // The SID comes as escaped bytes already.
        return "(&(!(objectCategory=ForeignSecurityPrincipal))(" + name + "=" + std::string(value) +
               "))";
    return "(&(objectClass=" + std::string(objectClass) + ")(objectCategory=" + std::string(kind) +
           ")" + wanted;
}

std::string extractAttrValue(std::string_view name, std::string_view text) {
    const size_t found = upper(text).find(upper(name) + "=");
    if (found == std::string::npos) return {};
    const size_t start = found + name.size() + 1;
    const size_t end = text.find_first_of("),", start);
    if (end == text.npos || end == start)
        throw LDAPException(
            "Missing closing ')' in search filter or ',' in base: " + std::string(text),
            LDAP_INVALID_SYNTAX);
    return std::string(text.substr(start, end - start));
}

}  // namespace zorv
