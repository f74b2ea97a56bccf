// What the configuration says about the log.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/foundation/text.h"

namespace zorv {

// Applies the configuration's keys "log", "log.*" and "logger.*" to all loggers. `Props` does so
// whenever it has loaded the file.
void ReconfigureLevels(const std::map<std::string, std::string, StringCaseLessThan>& properties);

// Whether `logger.program.ignore` names that program.
bool isProgramIgnored(std::string_view program);

}  // namespace zorv
