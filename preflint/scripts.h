// The checks that are shell scripts. They come with the program, run one at a time in the work
// directory, and tell what they find in lines whose first character says what the rest is:
//
//   B id description   begins a test        W  warning   N  note   F  failure
//   C text             adds a comment       E  ends the test
//   V text             for the diagnostics  +  and  -  move their indentation
#pragma once

#include <string>

namespace preflint {

// Throws IOException.
void writePayloadFiles();

// Runs one of them and reports its tests. When it says something on standard error, ends with
// another status than 0 or takes longer than a minute, that is told on standard error.
void runCheckScript(const std::string& name);

struct CapturedRun {
    std::string output;
    // The exit status, 128 + the signal that ended it, or the errno value when it could not start.
    int status;
};
// What a shell command writes, to standard error too.
CapturedRun runCaptured(const std::string& command);

}  // namespace preflint
