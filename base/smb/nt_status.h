// The Windows status codes that the SMB and DCE/RPC clients tell apart ([MS-ERREF]).
// `winErrorToString` has their texts.
#pragma once

#include <cstdint>

#include "base/foundation/exception.h"

namespace zorv {

namespace ntstatus {

inline constexpr uint32_t SUCCESS = 0;
inline constexpr uint32_t PENDING = 0x00000103;
inline constexpr uint32_t BUFFER_OVERFLOW = 0x80000005;
inline constexpr uint32_t NO_MORE_FILES = 0x80000006;
inline constexpr uint32_t INVALID_HANDLE = 0xC0000008;
inline constexpr uint32_t INVALID_PARAMETER = 0xC000000D;
inline constexpr uint32_t NO_SUCH_FILE = 0xC000000F;
inline constexpr uint32_t END_OF_FILE = 0xC0000011;
inline constexpr uint32_t MORE_PROCESSING_REQUIRED = 0xC0000016;
inline constexpr uint32_t ACCESS_DENIED = 0xC0000022;
inline constexpr uint32_t BUFFER_TOO_SMALL = 0xC0000023;
inline constexpr uint32_t OBJECT_NAME_NOT_FOUND = 0xC0000034;
inline constexpr uint32_t NO_LOGON_SERVERS = 0xC000005E;
inline constexpr uint32_t NO_SUCH_USER = 0xC0000064;
inline constexpr uint32_t WRONG_PASSWORD = 0xC000006A;
inline constexpr uint32_t PASSWORD_RESTRICTION = 0xC000006C;
inline constexpr uint32_t LOGON_FAILURE = 0xC000006D;
inline constexpr uint32_t INVALID_LOGON_HOURS = 0xC000006F;
inline constexpr uint32_t NOT_SUPPORTED = 0xC00000BB;
inline constexpr uint32_t UNEXPECTED_NETWORK_ERROR = 0xC00000C4;
inline constexpr uint32_t TRUSTED_DOMAIN_FAILURE = 0xC000018C;
inline constexpr uint32_t TRUSTED_RELATIONSHIP_FAILURE = 0xC000018D;
inline constexpr uint32_t ACCOUNT_EXPIRED = 0xC0000193;
inline constexpr uint32_t NOLOGON_INTERDOMAIN_TRUST_ACCOUNT = 0xC0000198;
inline constexpr uint32_t NOLOGON_SERVER_TRUST_ACCOUNT = 0xC000019A;
inline constexpr uint32_t NO_USER_SESSION_KEY = 0xC0000202;
inline constexpr uint32_t ACCOUNT_LOCKED_OUT = 0xC0000234;
inline constexpr uint32_t CONNECTION_ABORTED = 0xC0000241;
inline constexpr uint32_t SMARTCARD_LOGON_REQUIRED = 0xC00002FA;
inline constexpr uint32_t AUTHENTICATION_FIREWALL_FAILED = 0xC0000413;
inline constexpr uint32_t NTLM_BLOCKED = 0xC0000418;
inline constexpr uint32_t RPC_UNKNOWN_AUTHN_SERVICE = 0xC0020053;
inline constexpr uint32_t RPC_BAD_STUB_DATA = 0xC003000C;

}  // namespace ntstatus

// Win32 codes and HRESULTs, which travel in the same places.
namespace winerror {

inline constexpr uint32_t ACCESS_DENIED = 5;
inline constexpr uint32_t INVALID_DATA = 13;
inline constexpr uint32_t INVALID_PARAMETER = 87;
inline constexpr uint32_t INVALID_LEVEL = 124;
inline constexpr uint32_t NO_LOGON_SERVERS = 1311;
inline constexpr uint32_t RPC_INVALID_STRING_BINDING = 1700;
inline constexpr uint32_t RPC_INVALID_RPC_PROTSEQ = 1704;
inline constexpr uint32_t RPC_NO_BINDINGS = 1718;
inline constexpr uint32_t RPC_UNSUPPORTED_TRANS_SYN = 1730;
inline constexpr uint32_t RPC_INVALID_VERS_OPTION = 1756;
inline constexpr uint32_t RPC_BAD_STUB_DATA = 1783;
inline constexpr uint32_t RPC_UNEXPECTED = 0x8001FFFF;
inline constexpr uint32_t INVALID_TOKEN = 0x80090308;

}  // namespace winerror

// Returns the code of an SMBException or RPCException as an unsigned Windows status.
inline uint32_t winStatusOf(const ZORVException& error) {
    return static_cast<uint32_t>(error.rc());
}

}  // namespace zorv
