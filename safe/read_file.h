// Reading a file whole.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// What is left of an open file. Returns 0 or an errno value; EFBIG when it holds more than `limit`
// bytes, of which no more are read.
int readAll(int descriptor, std::string* bytes, size_t limit = SIZE_MAX);
