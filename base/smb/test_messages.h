// For tests: helpers that catch error codes and frame messages.
#pragma once

#include <string>

#include "base/foundation/bytes.h"
#include "base/smb/nt_status.h"

namespace zorv {

// Returns the code of the exception that `work` throws, or 0 when it throws nothing.
template <class Work>
uint32_t failureOf(Work work) {
    try {
        work();
        return 0;
    } catch (const ZORVException& e) {
        return winStatusOf(e);
    }
}

// Returns `message` preceded by its length in four bytes.
inline std::string framed(const std::string& message) {
    std::string frame(4, '\0');
    writeUint32BE(frame.data(), static_cast<uint32_t>(message.size()));
    return frame + message;
}

}  // namespace zorv
