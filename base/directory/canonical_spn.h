// Finds the computer or service account that has a service principal name (SPN).
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/binding/ad_binding.h"

namespace zorv {

// Returns a binding to another domain, or null.
using DomainBindingCallback = std::function<std::shared_ptr<ADBind>(const std::string& domain)>;

class CanonicalSpn final {
public:
    explicit CanonicalSpn(std::string_view name) : m_name(name) {}

    // Returns the objects of the category ("Computer" or "Person") in the forest that have the SPN.
    // If there are none and "quorad.krb5.spn.mappings" makes the service an alias of "host",
    // returns the objects that have the "host" SPN instead. Throws when neither the domain nor the
    // global catalog can be asked.
    ADObjectList findObjsWithSpn(ADBind& domain, ADBind& globalCatalog,
                                 const DomainBindingCallback& otherDomain,
                                 std::string_view category) const;

    // Returns the SPN with the host's fully qualified name, followed by "@" and the domain of the
    // object that has the SPN. Returns an empty text when no object or several objects have it, or
    // when the directory can't be asked.
    std::string canonicalize(ADBind& domain, ADBind& globalCatalog,
                             const DomainBindingCallback& otherDomain) const;

private:
    std::string m_name;
};

}  // namespace zorv
