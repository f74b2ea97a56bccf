// Looks up SRV records and turns them into lists of controllers.
#pragma once

#include <string>

#include "base/dns/records.h"

namespace preflint {

// Asks the chosen DNS server for the SRV records of `name`. A failed look-up returns an empty list
// too, and prints the reason to the diagnostics.
zorv::SrvRecords lookupSrvRecords(const std::string& name);

// Adds the targets of `records` to `settings().domainControllers[domain]`. The `domain` "*" is the
// list of global catalogs.
void storeSrvRecords(const zorv::SrvRecords& records, const std::string& domain);

}  // namespace preflint
