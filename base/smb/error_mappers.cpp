#include "base/smb/error_mappers.h"

#include <algorithm>
#include <cerrno>
#include <span>

#include "base/foundation/exception.h"
#include "base/kerberos/handles.h"

namespace zorv {

namespace {

struct ErrorMapEntry {
    uint32_t code;
    int errnoValue;
    const char* text;
};

constexpr ErrorMapEntry SERVER_ERRORS[] = {
    {0x00000102, ETIMEDOUT, "The CIFS server timed out processing our request."},
    {0x000008CA, ECONNRESET, "The CIFS server has an internal broken connection"},
    {0x000006A4, ENOPROTOOPT, "The CIFS server does not support the remote communcations service."},
    {0x000006A8, EREMOTEIO, "We are out of sync with the CIFS remote procedure service."},
    {0x000006B6, EHOSTUNREACH, "Cannot connect to CIFS remote procedure service."},
    {0x000006C2, EOPNOTSUPP,
     "The CIFS remote proecdure service does not support our data transfer method."},
    {0x000006C4, EOPNOTSUPP,
     "The CIFS remote procedure service does not support our implementation."},
    {0x000006DC, EOPNOTSUPP, "The CIFS remote procedure service does not support our version."},
    {0x000006F7, EINVAL, "The CIFS remote procedure service is incompatible with our client."},
    {0x8001FFFF, EINVAL,
     "We received an out-of-order packet from the CIFS remote procedure service."},
    {0x80010111, EINVAL, "We do not support the remote server's authentication methods."},
    {0xC0000002, EOPNOTSUPP, "The CIFS server does not support your request."},
    {0xC0000022, EACCES, "Access to CIFS server object has been denied."},
    {0xC0000023, ENOBUFS, "The supplied response buffer is too small."},
    {0xC0000034, ENOENT, "Cannot find the specified file."},
    {0xC000003A, ENOENT, "Cannot find the specified directory."},
    {0xC0000044, EACCES, "You exceeded your join quota. Contact your administrator."},
    {0xC0000063, ENOTUNIQ, "The computer object name is already in use."},
    {0xC00000CC, ENOENT, "The share name cannot be found. Check spelling and access rights."},
};

constexpr ErrorMapEntry CLIENT_ERRORS[] = {
    {1, EIO, "Packet received for a process we cannot find."},
    {2, EIO, "SMB Signature is missing."},
    {3, EIO, "Network packet length field does not match actual received length."},
    {4, EIO, "Server did not supply the necessary security information."},
    {5, EIO, "Received packet is malformed."},
    {6, EIO, "Did not receive information int the form we were expecting."},
    {7, ETIMEDOUT, "Timed out waiting for a response from CIFS server."},
    {8, ENETUNREACH, "Could not obtain a local network communcation structure."},
    {9, ECONNABORTED, "We lost our connection to the server"},
    {10, EINVAL, "A required paraemter is missing"},
};

// The codes below these are errno values.
constexpr int32_t FIRST_NETIF_ERROR = 1000;
constexpr ErrorMapEntry NETIF_ERRORS[] = {
    {1000, EISCONN, "The network connection is already opened."},
    {1001, ENOTCONN, "The network connection is closed."},
    {1002, EPFNOSUPPORT, "This product only supports Internet Protocol version 4."},
    {1004, ENETUNREACH, "The network is not working. Try stopping and restarting this product."},
    {1005, ENOTCONN, "The network connection is closed and is waiting before retrying to connect."},
    {1006, EHOSTUNREACH, "Cannot find the host's address. Recheck spelling and try pinging it."},
};

constexpr ErrorMapEntry KERBEROS_ERRORS[] = {
    {0x96C73A12, EACCES, "User account has been disabled"},
    {0x96C73A9A, EACCES,
     "Cannot find the server's Kerberos realm. Check spelling and your DNS configuration."},
    {0x96C73A0E, EACCES, "Invalid user or password."},
    {0x96C73A25, EACCES, "Kerberos clock skew is too great. Check your computers' time settings."},
    {0x96C73A21, EACCES, "Kerberos time is unsychronized. Check your computers' time settings."},
    {0x96C73A17, EACCES, "Kerberos: Your password has expired. Change your password now."},
};

const ErrorMapEntry* findEntry(std::span<const ErrorMapEntry> table, int32_t code) {
    const auto entry = std::ranges::find(table, static_cast<uint32_t>(code), &ErrorMapEntry::code);
    return entry == table.end() ? nullptr : &*entry;
}

template <const auto& table>
std::optional<int> findCode(int32_t code) {
    if (const ErrorMapEntry* entry = findEntry(table, code)) return entry->errnoValue;
    return std::nullopt;
}

template <const auto& table>
std::optional<std::string> findText(int32_t code) {
    if (const ErrorMapEntry* entry = findEntry(table, code)) return entry->text;
    return std::nullopt;
}

std::optional<int> clibCode(int32_t code) { return code; }
std::optional<std::string> clibText(int32_t code) { return safeStrerror(code); }

std::optional<int> kerberosCode(int32_t code) {
    return findCode<KERBEROS_ERRORS>(code).value_or(code);
}
std::optional<std::string> kerberosText(int32_t code) {
    return findText<KERBEROS_ERRORS>(code).value_or(KerbMessage(code, "Kerberos"));
}

std::optional<int> netifCode(int32_t code) {
    return code < FIRST_NETIF_ERROR ? clibCode(code) : findCode<NETIF_ERRORS>(code);
}
std::optional<std::string> netifText(int32_t code) {
    return code < FIRST_NETIF_ERROR ? clibText(code) : findText<NETIF_ERRORS>(code);
}

}  // namespace

const ErrMapper ClibErrMapper{clibCode, clibText};
const ErrMapper KerbErrMapper{kerberosCode, kerberosText};
const ErrMapper NetifErrMapper{netifCode, netifText};
const ErrMapper SmbClientErrMapper{findCode<CLIENT_ERRORS>, findText<CLIENT_ERRORS>};
const ErrMapper SmbServerErrMapper{findCode<SERVER_ERRORS>, findText<SERVER_ERRORS>};

ErrMaps ErrMaps::standard() {
    ErrMaps maps;
    maps.m_mappers = {
        {"ClibException", ClibErrMapper},           {"IOException", ClibErrMapper},
        {"KerberosException", KerbErrMapper},       {"NetifException", NetifErrMapper},
        {"SmbClientException", SmbClientErrMapper}, {"SmbServerException", SmbServerErrMapper},
    };
    return maps;
}

std::optional<int> ErrMaps::mapCode(std::string_view kind, int32_t code) const {
    const auto found = m_mappers.find(kind);
    return found == m_mappers.end() ? std::nullopt : found->second.mapCode(code);
}

std::optional<std::string> ErrMaps::mapText(std::string_view kind, int32_t code) const {
    const auto found = m_mappers.find(kind);
    return found == m_mappers.end() ? std::nullopt : found->second.mapText(code);
}

}  // namespace zorv
