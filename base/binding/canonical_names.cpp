/*
 * Turns canonical names, or texts that may already be DNs, into DNs confirmed by the directory.
 * dnFromName tells the two kinds apart and passes a canonical name to dnFromCanonical, which
 * splits it, checks the domain and then searches for the last component. Splitting works on the
 * escaped text, because only there does a separating slash differ from one inside a name;
 * unescaping follows.
 */
#include "base/binding/canonical_names.h"

#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("util.adnames");

bool isSeparator(std::string_view text, size_t position) {
    return text[position] == '/' && !DN::isEscaped(text, position);
}

// Drops one slash at most. An escaped slash at the end belongs to the name and stays.
std::string_view withoutLastSlash(std::string_view text) {
    if (!text.empty() && isSeparator(text, text.size() - 1)) text.remove_suffix(1);
    return text;
}

// Whether there is an object at the DN.
bool exists(const std::string& dn, Binding& binding, const AttributeList& attributes) {
    try {
        return !binding.fetch({.dn = dn, .attributes = attributes}).isNull();
    } catch (const LDAPException& e) {
        // An unreachable server must not pass for a missing object, so this failure goes to the
        // caller.
        if (isConnectionFailure(e)) throw;
        LOG(logger, DEBUG, "Distinguished name %s check failed: %s", dn.c_str(), e.what());
        return false;
    }
}

// The DN of the object called `name` whose canonical name, without escapes, is `wanted`.
std::string findObject(const std::string& name, const std::string& wanted, Binding& binding,
                       const std::string& category, const AttributeList& attributes) {
    std::string filter = "(name=" + DN::escapeLDAPString(name) + ")";
    if (!category.empty())
        filter = "(&(objectCategory=" + DN::escapeLDAPString(category) + ")" + filter + ")";
    // Objects in different containers can share a name, so the filter only narrows the search and
    // the whole canonical name decides. For "example.com/Sales/John", a John elsewhere is skipped.
    for (const ADObject& object :
         binding.search({.filter = filter, .attributes = attributes, .paged = true}))
        if (equalNoCase(DN::unescapeCanonicalString(DN::canonicalFromDN(object.dn())), wanted))
            return object.dn();
    return {};
}

}  // namespace

CanonicalName parseCanonicalName(std::string_view canonical) {
    const std::string_view text = withoutLastSlash(canonical);
    // For "example.com/Sales/John", domainEnd stops at 11 and nameStart at 18, which gives "John".
    // Without a separator both end at the text's size and the name is empty. The bound nameStart >
    // domainEnd keeps the name out of the domain.
    size_t domainEnd = 1, nameStart = text.size();
    while (domainEnd < text.size() && !isSeparator(text, domainEnd)) ++domainEnd;
    while (nameStart > domainEnd && !isSeparator(text, nameStart - 1)) --nameStart;
    CanonicalName parsed{std::string(text.substr(nameStart)),
                         DN::dnFromDomain(text.substr(0, domainEnd))};
    LOG(logger, DEBUG, "Canonical name = %s, name = %s, domain = %s",
        std::string(canonical).c_str(), parsed.name.c_str(), parsed.domain.c_str());
    return parsed;
}

std::string dnFromCanonical(const std::string& canonical, Binding& binding,
                            const std::string& category, const LookupAttributes& attributes) {
    const CanonicalName parsed = parseCanonicalName(canonical);
    std::string wanted, name;
    try {
        wanted = DN::unescapeCanonicalString(withoutLastSlash(canonical));
        name = DN::unescapeCanonicalString(parsed.name);
    } catch (const BadDataException& e) {
        LOG(logger, DEBUG, "Failed to unescape canonical name '%s': %s", canonical.c_str(),
            e.what());
        return {};
    }
    std::string dn;
    if (exists(parsed.domain, binding, attributes.ofDomain))
        dn = name.empty() ? parsed.domain
                          : findObject(name, wanted, binding, category, attributes.ofObject);
    LOG(logger, DEBUG, "Canonical name = %s, distinguished name = %s", canonical.c_str(),
        dn.c_str());
    return dn;
}

std::string dnFromName(const std::string& name, Binding& binding, const std::string& domainDN) {
    std::string dn = upper(name);
    const auto contains = [&](const char* type) { return dn.find(type) != std::string::npos; };
    if (!contains("OU=") && !contains("CN=") && !contains("DC=")) {
        dn = dnFromCanonical(name, binding);
    } else {
        // With the domain DN "DC=example,DC=com", "ou=sales" becomes "OU=SALES,DC=example,DC=com":
        // the appended part keeps its own case.
        if (!contains("DC=")) dn += "," + domainDN;
        // "1.1" asks for no attributes, since only the object's existence matters here.
        if (!exists(dn, binding, {"1.1"})) dn.clear();
    }
    LOG(logger, DEBUG, "name = %s, distinguished name = %s", name.c_str(), dn.c_str());
    return dn;
}

}  // namespace zorv
