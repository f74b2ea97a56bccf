// The readers of typed names and of the trusts cache. The first byte of an input chooses one.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/domains/ad_names.h"
#include "base/domains/name_parsing.h"
#include "base/domains/trusts_cache.h"

using namespace zorv;

namespace {

void readName(std::string_view name) {
    const ADNames names(name);
    if (names.forms().empty() && !names.isBlocked()) abort();
    crackName(name);
}

void readTrustsCache(std::string_view text) {
    const std::string written = formatTrustsCache(parseTrustsCache(text).entries);
    if (formatTrustsCache(parseTrustsCache(written).entries) != written) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    try {
        (data[0] == 't' ? readTrustsCache : readName)(input);
    } catch (const ZORVException&) {
    }
    return 0;
}
