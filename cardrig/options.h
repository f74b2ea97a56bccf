// The command line of cardrig.
#pragma once

#include <optional>
#include <string>

#include "cardrig/pkinit.h"

namespace smartcard {

// No option selects the last four.
enum class Mode { none, pkinit, altpkinit, enable, disable, status, dump };

struct Options {
    Mode mode = Mode::none;
    // For `altpkinit`.
    std::optional<std::string> unixName{};
    LogonOptions logon{};
};

// Nothing, after the usage text, when the command line is wrong.
std::optional<Options> parseOptions(int argc, char** argv);
void printUsage();

}  // namespace smartcard
