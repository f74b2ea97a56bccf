// What Windows says about its status codes.
#pragma once

#include <cstdint>

namespace zorv {

// The text of a Win32 error, an HRESULT or an NTSTATUS; "Unknown error" for a code that isn't
// known. Where one number is a Win32 error and an NTSTATUS, the Win32 text counts.
const char* winErrorToString(int32_t code);

}  // namespace zorv
