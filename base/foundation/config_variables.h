// Values that a program gives to "$NAME" in its configuration. They come before the environment,
// and also hold in set-user-id programs, which ignore the environment.
#pragma once

#include <optional>
#include <string>

namespace zorv {

// Counts for files that are loaded from now on.
void defineConfigVariable(const std::string& name, const std::string& value);

// The defined value, else that of the environment; nothing when there is neither.
std::optional<std::string> configVariable(const std::string& name);

}  // namespace zorv
