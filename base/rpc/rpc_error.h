// The exception of the DCE/RPC client.
#pragma once

#include <cstdint>
#include <source_location>
#include <string>

#include "base/foundation/exception.h"
#include "base/smb/nt_status.h"
#include "base/system/windows_errors.h"

namespace zorv {

// Throws RPCException with `status` as its code. The message is `text`, ": " and what Windows says
// about the status.
[[noreturn]] inline void throwRpcError(
    const std::string& text, uint32_t status,
    const std::source_location& where = std::source_location::current()) {
    const auto code = static_cast<int32_t>(status);
    throw RPCException(text + ": " + winErrorToString(code), code, where);
}

}  // namespace zorv
