// How an NTLM client proves that it knows a password ([MS-NLMP] 3.3). Challenges have 8 bytes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// The values that the client adds to the server's challenge, so that no two logons are alike.
struct NtlmNonces {
    std::string clientChallenge;
    // A Windows file time.
    int64_t timestamp = 0;
    // The 16 bytes from which the keys for signing and sealing are derived.
    Shredder exportedSessionKey;

    // Returns random nonces with the present time.
    static NtlmNonces generate();
};

struct NtlmV2Response {
    Shredder ntResponse;
    // The key that the server can compute too. The exported session key is sent encrypted with it.
    Shredder sessionBaseKey;
};

// Computes the NTLMv2 response. `key` is the result of `ntlmV2Hash`, and `targetInfo` comes from
// the server's CHALLENGE message.
NtlmV2Response genNtlmV2ResponseAndSessKey(std::string_view key, std::string_view serverChallenge,
                                           const NtlmNonces& nonces, std::string_view targetInfo);
Shredder genLmV2Response(std::string_view key, std::string_view serverChallenge,
                         std::string_view clientChallenge);

// The response of version 1: the challenge, encrypted with each third of an NT or LM hash (DESL).
Shredder genNtlmV1Response(std::string_view hash, std::string_view challenge);

}  // namespace zorv
