// Finds the IP addresses of controllers and global catalogs.
#pragma once

#include <string>

#include "preflint/dc_record.h"

namespace preflint {

// Fills `dc.addresses` from DNS, or from /etc/hosts when DNS has none. Returns the diagnostics of
// the look-up, to be passed to `reportDcAddresses` later.
[[nodiscard]] std::string resolveDcAddresses(DcRecord& dc);
// The test DADIR: prints `diagnostics`, and warns and marks `dc` unusable when it has no address.
void reportDcAddresses(DcRecord& dc, const std::string& diagnostics);

}  // namespace preflint
