// For tests: how a call has ended, and messages as they travel.
#pragma once

#include <string>

#include "base/foundation/bytes.h"
#include "base/smb/nt_status.h"

namespace zorv {

// The code of the exception that `work` throws, 0 when there is none.
template <class Work>
uint32_t failureOf(Work work) {
    try {
        work();
        return 0;
    } catch (const ZORVException& e) {
        return winStatusOf(e);
    }
}

// The message behind the four bytes with its length.
inline std::string framed(const std::string& message) {
    std::string frame(4, '\0');
    writeUint32BE(frame.data(), static_cast<uint32_t>(message.size()));
    return frame + message;
}

}  // namespace zorv
