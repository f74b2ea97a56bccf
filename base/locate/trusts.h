// Diagnostics for the trusts of the joined domain.
#pragma once

namespace zorv {

// Logs the trusts of the joined domain and those of each trusted forest. Despite its name it
// returns nothing.
void getDomains();

}  // namespace zorv
