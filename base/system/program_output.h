// Runs another program with a given input and collects its output, within a deadline.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/system/spawn.h"

namespace zorv {

struct ProgramResult {
    // The wait status, as `waitpid` reports it.
    int status = 0;
    // What the program wrote to its standard output.
    std::string output;

    // Whether the program ended by itself with exit code 0.
    bool succeeded() const { return status == 0; }
};

enum class ErrorOutput { dropped, collected };

// Runs the program at `path` as `spawnfve` does, with `input` as its standard input, and waits for
// its end. The input never reaches a disk. With `ErrorOutput::collected` the program's standard
// error is part of the output. `options.descriptors` is ignored.
//
// The output is collected in a file, so what the program writes by opening /dev/stdout anew, as a
// shell's `>/dev/stdout` does, overwrites or loses a part of it.
//
// Throws SystemException when the program can't be started, and TimeoutException when it still runs
// at `options.deadline`; it is then sent SIGTERM.
ProgramResult runProgram(const std::string& path, const std::vector<std::string>& arguments,
                         std::string_view input = {}, SpawnOptions options = {},
                         ErrorOutput errors = ErrorOutput::dropped);

}  // namespace zorv
