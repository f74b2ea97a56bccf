// Where controllers and global catalogs are.
#pragma once

#include <string>

#include "preflint/dc_record.h"

namespace preflint {

// Asks DNS for the controller's addresses, and /etc/hosts when that doesn't know them. Returns the
// diagnostics, which belong to the report.
[[nodiscard]] std::string resolveDcAddresses(DcRecord& dc);
void reportDcAddresses(DcRecord& dc, const std::string& diagnostics);

}  // namespace preflint
