// Random bytes, and passwords for the computer's account.
#pragma once

#include <cstddef>

#include "base/foundation/shredder.h"

namespace zorv {

// Returns `size` bytes from the kernel's random source. Throws KerberosException when that fails.
Shredder Generate(size_t size);

// A random password of `size` characters with the character classes that
// `quorad.random.password.complexity.pattern` requires. When none of the
// `quorad.random.password.generate.try` attempts has them all, the last attempt is returned.
Shredder Printable(size_t size);
// Like `Printable`, but a size of 0 picks a length between `quorad.random.password.length.min` and
// `.max`, as `newPassword` always does.
Shredder newPasswordSize(size_t size);
Shredder newPassword();

}  // namespace zorv
