// Service records, and the lists of controllers that come from them.
#pragma once

#include <string>

#include "base/dns/records.h"

namespace preflint {

// Asks the DNS server of this run. Empty also when it doesn't answer, which the diagnostics tell.
zorv::SrvRecords lookupSrvRecords(const std::string& name);

// Enters the hosts into the list of the domain, or of "*", the global catalogs.
void storeSrvRecords(const zorv::SrvRecords& records, const std::string& domain);

}  // namespace preflint
