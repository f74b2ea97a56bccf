// Files in memory, for what the Kerberos library takes by its path only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Throws SystemException.
Descriptor makeMemoryFile(const char* name);

// Where this process finds an open file or folder, whatever has become of its name.
std::string pathOfDescriptor(int descriptor);

// Copies a file from its start, past no buffer of ours since it holds keys. Returns 0 or an errno
// value; EFBIG when there are more than `limit` bytes.
int copyContent(int from, int to, size_t limit = SIZE_MAX);

}  // namespace zorv
