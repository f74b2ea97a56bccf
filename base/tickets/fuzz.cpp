// The readers of what tickets and controllers say about a user.

#include <cstdint>

#include "base/foundation/exception.h"
#include "base/tickets/pac.h"

using namespace zorv;

// The first byte picks the reader and the rest is its input: 4 % 3 = 1 picks parsePac.
// BadDataException is a proper answer to malformed bytes; another exception escapes and counts as
// a crash.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr PacInfo (*READERS[])(std::string_view) = {
        PacParser::parseAuthorizationData, PacParser::parsePac, PacParser::parseValidationInfo};
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    try {
        const PacInfo info = READERS[data[0] % std::size(READERS)](input);
        info.accountSid();
        info.getVerifyPacRequest();
    } catch (const BadDataException&) {
    }
    return 0;
}
