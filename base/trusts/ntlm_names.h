// Discovers the NetBIOS names of domains and adds them to `ntlmDomainMap`.
#pragma once

#include <string>
#include <vector>

#include "base/domains/domain_list.h"
#include "base/ldap/binding.h"

namespace zorv {

// Adds the names of all domains of `forest`, as its partitions container lists them. For a trusted
// forest, `trustedForest` is a binding to it; for the agent's own forest it is null. Passes on the
// exceptions of the search.
void addDomainListToForestNTLMMap(const std::string& forest, Binding* trustedForest);

// Adds the names that the entries of a domain list have.
void addForestDomains(const std::vector<DomainInfo>& entries);

// Like `addForestDomains`, and also fills in each entry's missing NetBIOS name, from the map or
// else from the entry's trusted-domain object.
void chkNtlmDomainNames(std::vector<DomainInfo>& entries);

}  // namespace zorv
