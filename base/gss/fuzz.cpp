// The readers of SPNEGO tokens and NTLMSSP messages. The first byte of an input chooses one.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/gss/ntlm_server.h"
#include "base/gss/ntlmssp.h"
#include "base/gss/spnego.h"

using namespace zorv;

namespace {

void unwrap(std::string_view token) {
    const std::string_view inner = spnegoUnWrap(token, MECHS_ALL);
    if (!inner.empty() && (inner.begin() < token.begin() || inner.end() > token.end())) abort();
    if (spnegoUnWrap(spnegoWrapNegTokenResp(inner), MECHS_ALL) != inner) abort();
}

// Whatever a server says, the answer is a message that names the user.
void answer(std::string_view challenge) {
    NtlmSSP client({.user = "a", .ntHash = Shredder(16, 'k')});
    const std::string message =
        client.answerChallenge(challenge, {"12345678", 0, Shredder(16, 's')});
    if (setMsgType3(message).user != std::string_view("a", 2)) abort();
}

void read(char reader, std::string_view input) {
    switch (reader) {
        case 'o':
            return void(spnegoUnwrapSMBNegotiateResponse(input));
        case '1':
            return void(setMsgType1(input));
        case '2':
            return answer(input);
        case '3':
            return void(setMsgType3(input));
        default:
            return unwrap(input);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    try {
        read(input.front(), input.substr(1));
    } catch (const ZORVException&) {
    }
    return 0;
}
