// Reading a file whole.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Reads from the descriptor to the end of the file, into `bytes`. Returns 0 or an errno value. It
// stops with EFBIG when there are more than `limit` bytes.
int readAll(int descriptor, std::string* bytes, size_t limit = SIZE_MAX);
