// The server's side of an NTLM logon: it challenges a client and takes the responses, which only a
// controller can check (`NetLogonSamLogon`).
//
// `setMsgType1` and `setMsgType3` parse a NEGOTIATE and an AUTHENTICATE message. They throw
// NTLMException for a message of another type, and NetBufException for a damaged message.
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

// The names of the server, as it announces them in its CHALLENGE message.
struct NtlmTarget {
    std::string netbiosDomain;
    std::string netbiosComputer;
    std::string dnsDomain;
    std::string dnsComputer;
    std::string dnsTree;
};
// Encodes the names of `target` as the AV pairs of a CHALLENGE message.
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
    // The names in the client's encoding, which is UTF-16 if the client has followed the
    // challenge's flags.
    std::string domain;
    std::string user;
    std::string workstation;
};
NtlmAuthenticate setMsgType3(std::string_view message);

}  // namespace zorv
