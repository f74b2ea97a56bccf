// The domains that the joined one trusts.
#pragma once

namespace zorv {

// Writes them to the log, for diagnostics, together with those of trusted forests.
void getDomains();

}  // namespace zorv
