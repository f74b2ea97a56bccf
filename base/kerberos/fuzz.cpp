// The readers of what controllers send. The first byte of an input is left for choosing one, as
// long as there is only this one.

#include <cstdint>
#include <string_view>

#include "base/kerberos/error_status.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size > 0) zorv::extendedErrorStatus({reinterpret_cast<const char*>(data) + 1, size - 1});
    return 0;
}
