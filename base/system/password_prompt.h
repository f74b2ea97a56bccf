// Prompts for a password on the terminal.
#pragma once

#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// Shows the prompt and reads a line with echo turned off. When standard input is not a terminal,
// reads its next line without a prompt. Only one thread at a time may call this.
//
// A terminating signal such as SIGINT takes effect after the terminal has been restored. If the
// program survives the signal, the result is empty.
Shredder readPasswordFromTty(std::string_view prompt);

// Does the same on the terminal of this process even when standard input is something else, such as
// a file. A process without a terminal reads the next line of standard input, with the prompt on
// standard error.
Shredder askOnTerminal(std::string_view prompt);

}  // namespace zorv
