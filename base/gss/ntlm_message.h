// What the three messages of NTLMSSP ([MS-NLMP] 2.2) have in common.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/system/netbuf.h"

namespace zorv {

inline constexpr std::string_view NTLMSSP_SIGNATURE{"NTLMSSP", 8};
inline constexpr size_t NTLM_CHALLENGE_SIZE = 8;

enum class NtlmMessageType : uint32_t { negotiate = 1, challenge = 2, authenticate = 3 };

namespace ntlm {

inline constexpr uint32_t NEGOTIATE_UNICODE = 0x00000001;
inline constexpr uint32_t NEGOTIATE_OEM = 0x00000002;
inline constexpr uint32_t REQUEST_TARGET = 0x00000004;
inline constexpr uint32_t NEGOTIATE_SIGN = 0x00000010;
inline constexpr uint32_t NEGOTIATE_SEAL = 0x00000020;
inline constexpr uint32_t NEGOTIATE_LM_KEY = 0x00000080;
inline constexpr uint32_t NEGOTIATE_NTLM = 0x00000200;
inline constexpr uint32_t OEM_DOMAIN_SUPPLIED = 0x00001000;
inline constexpr uint32_t OEM_WORKSTATION_SUPPLIED = 0x00002000;
inline constexpr uint32_t ALWAYS_SIGN = 0x00008000;
inline constexpr uint32_t TARGET_TYPE_DOMAIN = 0x00010000;
// The mask of the three target types: domain, server and share.
inline constexpr uint32_t TARGET_TYPES = 0x00070000;
inline constexpr uint32_t NEGOTIATE_EXTENDED_SESSIONSECURITY = 0x00080000;
inline constexpr uint32_t NEGOTIATE_TARGET_INFO = 0x00800000;
inline constexpr uint32_t NEGOTIATE_128 = 0x20000000;
inline constexpr uint32_t NEGOTIATE_KEY_EXCH = 0x40000000;
inline constexpr uint32_t NEGOTIATE_56 = 0x80000000;

inline constexpr uint32_t DEFAULT_FLAGS =
    NEGOTIATE_UNICODE | NEGOTIATE_OEM | REQUEST_TARGET | NEGOTIATE_SIGN | NEGOTIATE_LM_KEY |
    NEGOTIATE_NTLM | OEM_DOMAIN_SUPPLIED | OEM_WORKSTATION_SUPPLIED | ALWAYS_SIGN |
    NEGOTIATE_EXTENDED_SESSIONSECURITY | NEGOTIATE_128 | NEGOTIATE_KEY_EXCH | NEGOTIATE_56;

}  // namespace ntlm

// Returns a new message that holds the signature and `type`, ready for its first field.
NetBuf startNtlmMessage(NtlmMessageType type);
// Checks the signature and the type of `message`, and returns a buffer whose cursor is at the first
// field. Throws NTLMException when the message is not of the `expected` type.
NetBuf chkSigAndMsgType(std::string_view message, NtlmMessageType expected);

}  // namespace zorv
