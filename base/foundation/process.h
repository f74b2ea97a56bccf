#pragma once

#include <string>

namespace zorv {

// This program's name without its directory, as it appears in log lines and in per-program keys
// such as `logger.facility.NAME`.
const std::string& processName();

}  // namespace zorv
