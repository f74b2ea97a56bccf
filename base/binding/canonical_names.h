// Finds objects by their canonical names, such as "example.com/Sales/John". A slash inside a name
// is escaped with a backslash.
#pragma once

#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

struct CanonicalName {
    // The last component, still escaped; empty when the canonical name is only a domain.
    std::string name;
    // The DN of the domain.
    std::string domain;
};
// Splits a canonical name without asking the directory.
CanonicalName parseCanonicalName(std::string_view canonical);

// The functions below ask the directory. They return an empty text when there is no such object,
// and pass on the binding's exception when no server could be asked.

// The attributes that a look-up reads. Only the DNs matter to it, but a binding with a cache stores
// what it has read, so its caller gives the lists with which these objects are cached.
struct LookupAttributes {
    AttributeList ofDomain{"1.1"};
    AttributeList ofObject{"1.1"};
};

// The DN of the object with this canonical name. A `category` that isn't empty must match too.
std::string dnFromCanonical(const std::string& canonical, Binding& binding,
                            const std::string& category = {},
                            const LookupAttributes& attributes = {});
// Like `dnFromCanonical`, but `name` may also be a DN. A DN is returned in upper case, with
// `domainDN` appended when it has no "DC=".
std::string dnFromName(const std::string& name, Binding& binding, const std::string& domainDN);

}  // namespace zorv
