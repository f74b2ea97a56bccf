#pragma once

namespace preflint {

// Whether all DNS servers that answer say the same about the domain and its controllers.
void checkDnsSymmetry();

}  // namespace preflint
