// The command line.
#pragma once

#include <optional>
#include <string>

namespace preflint {

// Parses the command line into `settings()`, and wipes the password of -p from `argv`. Returns an
// exit code when the run ends here: after a usage error, --help or --version. Returns nothing when
// the checks are to run. Throws StartupFailure for an unacceptable -m path.
std::optional<int> parseOptions(int argc, char** argv);

// Returns the line that --version prints, such as "preflint (Velmorix 1.0)".
std::string versionLine();

}  // namespace preflint
