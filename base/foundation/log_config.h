// Applies the configuration to the log.
#pragma once

#include <string_view>

#include "base/foundation/properties.h"

namespace zorv {

// Applies the keys "log", "log.*" and "logger.*" to all loggers and to the log's destination.
// `Props` calls this after every load of the configuration file.
void ReconfigureLevels(const PropertyMap& properties);

// Whether `logger.program.ignore` names that program.
bool isProgramIgnored(std::string_view program);

}  // namespace zorv
