// Finds the computer or service account that has a service principal name (SPN).
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/binding/ad_binding.h"

namespace zorv {

// Gives a binding to another domain, or null.
using DomainBindingCallback = std::function<std::shared_ptr<ADBind>(const std::string& domain)>;

class CanonicalSpn final {
public:
    explicit CanonicalSpn(std::string_view name) : m_name(name) {}

    // The objects of the category ("Computer" or "Person") in the forest that have the SPN. When
    // none has, and "quorad.krb5.spn.mappings" makes the service an alias of "host", those that
    // have the host's SPN. Throws when neither the domain nor the global catalog can be asked.
    ADObjectList findObjsWithSpn(ADBind& domain, ADBind& globalCatalog,
                                 const DomainBindingCallback& otherDomain,
                                 std::string_view category) const;

    // The SPN with the host's full name, "@" and the domain of the one object that has it. Empty
    // when no object or several have it, and when the directory can't be asked.
    std::string canonicalize(ADBind& domain, ADBind& globalCatalog,
                             const DomainBindingCallback& otherDomain) const;

private:
    std::string m_name;
};

}  // namespace zorv
