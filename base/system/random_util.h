// Random bytes, and passwords for the computer's account.
#pragma once

#include <cstddef>

#include "base/foundation/shredder.h"

namespace zorv {

// Bytes from the system's random source. Throws KerberosException when it fails.
Shredder Generate(size_t size);

// A password of that length, with the kinds of characters that the configuration asks for. When no
// attempt has them all, the last one all the same.
Shredder Printable(size_t size);
// The same; 0 lets the configuration choose the length.
Shredder newPasswordSize(size_t size);
Shredder newPassword();

}  // namespace zorv
