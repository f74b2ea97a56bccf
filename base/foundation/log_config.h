// What the configuration says about the log.
#pragma once

#include <string_view>

#include "base/foundation/properties.h"

namespace zorv {

// Applies the configuration's keys "log", "log.*" and "logger.*" to all loggers. `Props` does so
// whenever it has loaded the file.
void ReconfigureLevels(const PropertyMap& properties);

// Whether `logger.program.ignore` names that program.
bool isProgramIgnored(std::string_view program);

}  // namespace zorv
