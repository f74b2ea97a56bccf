// The message texts of Windows status codes.
#pragma once

#include <cstdint>

namespace zorv {

// The text of a Win32 error, an HRESULT or an NTSTATUS; "Unknown error" for any other code. A
// number that is both a Win32 error and an NTSTATUS gives the Win32 text.
const char* winErrorToString(int32_t code);

}  // namespace zorv
