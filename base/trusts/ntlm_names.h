// Learning the NetBIOS names of domains, for the NTLM domain map.
#pragma once

#include <string>
#include <vector>

#include "base/domains/domain_list.h"
#include "base/ldap/binding.h"

namespace zorv {

// Adds the names of all domains of a forest, as its partitions container lists them. A trusted
// forest is read through `trustedForest`, the agent's own through its own binding when that is
// null. Throws what the search throws.
void addDomainListToForestNTLMMap(const std::string& forest, Binding* trustedForest);

// Adds the names that the entries of a domain list have.
void addForestDomains(const std::vector<DomainInfo>& entries);

// The same, and gives each entry that has no name the one from the map or from its TDO.
void chkNtlmDomainNames(std::vector<DomainInfo>& entries);

}  // namespace zorv
