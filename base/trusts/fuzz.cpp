// The reader of what trusted forests publish about themselves.

#include <cstdint>
#include <cstdlib>

#include "base/foundation/exception.h"
#include "base/trusts/forest_trust_info.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    try {
        const zorv::TrustForestTrustInfo info({reinterpret_cast<const char*>(data), size});
        for (const std::string& suffix : info.suffixes())
            if (suffix.empty() || suffix.size() > size) abort();
    } catch (const zorv::BadDataException&) {
    }
    return 0;
}
