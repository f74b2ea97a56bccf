// The checks that are shell scripts. They come with the program, run one at a time in the work
// directory, and print their findings as lines whose first character gives the line's meaning:
//
//   B id description   begins a test        W  warning   N  note   F  failure
//   C text             adds a comment       E  ends the test
//   V text             for the diagnostics  +  and  -  move their indentation
#pragma once

#include <string>

namespace preflint {

// Writes all scripts into the work directory. Throws IOException.
void writePayloadFiles();

// Runs the script `name` and reports its tests. A script that takes more than a minute is killed,
// which gives a warning. If the script writes to its standard error or ends with a status other
// than 0, a failure banner is printed on standard error.
void runCheckScript(const std::string& name);

struct CapturedRun {
    std::string output;
    // The exit status, 128 + the signal that ended it, or the errno value when it could not start.
    int status;
};
// Runs a shell command and returns its standard output and standard error together.
CapturedRun runCaptured(const std::string& command);

}  // namespace preflint
