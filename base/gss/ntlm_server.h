// The server's side of an NTLM logon: it challenges a client and takes the responses, which only a
// controller can check (`NetLogonSamLogon`).
//
// The readers throw NTLMException for a message of another type, and NetBufException for a damaged
// one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

struct NtlmNegotiate {
    uint32_t clientFlags = 0;
    std::string domain;
    std::string workstation;
};
NtlmNegotiate setMsgType1(std::string_view message);

// Who the server says it is.
struct NtlmTarget {
    std::string netbiosDomain;
    std::string netbiosComputer;
    std::string dnsDomain;
    std::string dnsComputer;
    std::string dnsTree;
};
// The AV pairs with these names.
std::string genTargetInfo(const NtlmTarget& target);

struct NtlmChallenge {
    // The CHALLENGE message, and the 8 random bytes in it.
    std::string message;
    std::string serverChallenge;
};
NtlmChallenge genChallenge(uint32_t clientFlags, const NtlmTarget& target);

struct NtlmAuthenticate {
    Shredder lmResponse;
    Shredder ntResponse;
    // The bytes as the client sent them: UTF-16 from a client that has obeyed the challenge.
    std::string domain;
    std::string user;
    std::string workstation;
};
NtlmAuthenticate setMsgType3(std::string_view message);

}  // namespace zorv
