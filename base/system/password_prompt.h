// Asking the person at the terminal for a password.
#pragma once

#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// The line that is typed, without showing it. When standard input is no terminal, its next line,
// without a prompt. Only one thread at a time may ask.
//
// A signal that would end the program does so after the terminal is put right; a program that
// handles it gets an empty answer.
Shredder readPasswordFromTty(std::string_view prompt);

}  // namespace zorv
