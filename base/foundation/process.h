#pragma once

#include <string>

namespace zorv {

// This program's short name, as it stands in the log and in the keys of the configuration that are
// meant for one program.
const std::string& processName();

}  // namespace zorv
