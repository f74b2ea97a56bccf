// Objects by their canonical names, as people write them: "example.com/Sales/John". A slash that
// belongs to a name has a backslash before it.
#pragma once

#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

struct CanonicalName {
    // The last part, with its escapes; empty when the name is that of a domain.
    std::string name;
    // As a DN.
    std::string domain;
};
CanonicalName parseCanonicalName(std::string_view canonical);

// These ask the directory. Their result is empty when there is no such object; they throw what the
// binding does when no server could be asked.

// The object's DN. It must be of the category, when there is one.
std::string dnFromCanonical(const std::string& canonical, Binding& binding,
                            const std::string& category = {});
// The same for a name that may also be a DN, in which the domain may be missing. A DN comes back in
// upper case.
std::string dnFromName(const std::string& name, Binding& binding, const std::string& domainDN);

}  // namespace zorv
