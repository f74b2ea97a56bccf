// Files in memory, for data that the Kerberos library accepts only by path.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Creates an empty file in memory; `name` is only a label in /proc. Throws SystemException.
Descriptor makeMemoryFile(const char* name);

// Returns the path under /proc by which this process reaches an open file or directory, even after
// it was renamed or removed.
std::string pathOfDescriptor(int descriptor);

// Copies the whole file `from` to `to` inside the kernel, so that no keys are left in a buffer.
// Returns 0 or an errno value, which is EFBIG when the file has more than `limit` bytes.
int copyContent(int from, int to, size_t limit = SIZE_MAX);

}  // namespace zorv
