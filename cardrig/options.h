// The command line of cardrig.
#pragma once

#include <optional>
#include <string>

#include "cardrig/pkinit.h"

namespace smartcard {

// What a run does. No command-line option selects `enable`, `disable`, `status` or `dump`.
enum class Mode { none, pkinit, altpkinit, enable, disable, status, dump };

struct Options {
    Mode mode = Mode::none;
    // The user whom `Mode::altpkinit` logs on.
    std::optional<std::string> unixName{};
    LogonOptions logon{};
};

// Parses the command line. When it is wrong, prints the usage text and returns nothing.
std::optional<Options> parseOptions(int argc, char** argv);
void printUsage();

}  // namespace smartcard
