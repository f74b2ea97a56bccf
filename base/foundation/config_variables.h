// Variables that a program defines for "$NAME" references in its configuration file. They take
// precedence over the environment, and also work in set-user-id programs, which ignore the
// environment.
#pragma once

#include <optional>
#include <string>

namespace zorv {

// Defines a variable for every file that is loaded from now on.
void defineConfigVariable(const std::string& name, const std::string& value);

// The value that the program defined for `name`, else that of the environment variable; nothing
// when there is neither.
std::optional<std::string> configVariable(const std::string& name);

}  // namespace zorv
