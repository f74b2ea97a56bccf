// The command line.
#pragma once

#include <optional>
#include <string>

namespace preflint {

// Fills the settings. Returns the exit code when the run ends here: after a usage error, which
// shows the usage text, or when only that text or the version was asked for. Throws StartupFailure.
//
// The password is wiped from the arguments.
std::optional<int> parseOptions(int argc, char** argv);

// "preflint (Velmorix 1.0)"
std::string versionLine();

}  // namespace preflint
