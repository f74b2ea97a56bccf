// Binding with the machine's credentials.
#pragma once

#include <string>

namespace zorv {

// Returns the name of the machine's credential cache, with a valid TGT in it. When the cache had
// none, a new TGT is obtained from the keytab and tried in a bind to the joined domain. Throws what
// `ADBinding::connect` and `getMachineCredsToCCache` throw.
std::string bindWithMachineCredentials();

}  // namespace zorv
