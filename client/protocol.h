// What both ends of the local RPC protocol share: the header before each message, its signature,
// and the transfer of bytes. All numbers are in the host's byte order.
#pragma once

#include <chrono>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "client/session.h"

constexpr uint32_t MSG_MAGIC = 0xABCD8012;
// The largest payload that a daemon takes.
constexpr uint32_t MSG_MAX_PAYLOAD = 0x100000;

// The first bytes that the two sides exchange in version 5.
constexpr uint16_t CLIENT_HELLO_LENGTH = 8;
constexpr uint16_t SERVER_HELLO_LENGTH = 16;

// Whether two settings fit, and whether messages are signed then.
SessionStatus agreeOnSigning(uint16_t client, uint16_t server, bool& isSigning);

enum MsgHeaderFlag : uint16_t {
    MSG_IS_SIGNED = 1,
    MSG_HAS_NO_REPLY = 2,
};

// The fields of version 5. Version 4 lacks flags, signature and status; versions 2 and 3 only have
// the magic and the length.
struct MsgHeader {
    uint32_t magic = MSG_MAGIC;
    uint16_t headerLength = 0;
    uint32_t version = 0;
    int64_t processId = 0;
    uint32_t sequenceNumber = 0;
    int64_t time = 0;
    uint16_t flags = 0;
    uint64_t signature = 0;
    uint32_t status = 0;
    uint32_t payloadLength = 0;
};

constexpr uint16_t headerLengthOf(uint32_t version) {
    return version < 4 ? 8 : version == 4 ? 34 : MSG_HEADER_ROOM;
}

// Writes the header as `version` has it right before the payload, where a message keeps room.
// Returns the header and the payload.
std::string_view copyHeader2Buf(MsgHeader header, uint32_t version, std::span<char> message);

// A client's socket is its own: no call on it receives for longer than the limit, and what comes
// behind a header can only be the rest of the one reply. A daemon may watch its socket for the next
// request, so that has to stay there.
enum class Socket { ofClient, ofServer };
constexpr std::chrono::seconds CLIENT_RECEIVE_LIMIT{1};

// Reads the next header, and perhaps the beginning of the payload. Of the header only what versions
// 2 and 3 have is checked.
SessionStatus receiveHeader(int descriptor, uint32_t version, Socket socket, MsgHeader& header,
                            ShreddedBytes& payload, Deadline deadline);
// Whether magic, header length and version are those of `version`.
SessionStatus checkHeader(const MsgHeader& header, uint32_t version);

// The signature guards against accidents, not against attackers: its key is made of the header's
// own fields and two numbers that are the same everywhere. Who the peer is, only the socket's
// credentials tell.
constexpr uint32_t SIGNATURE_ADDEND = 0x5DEECE66;
constexpr uint8_t SIGNATURE_MASK = 0xA7;
uint64_t generateSignatureV5(MsgHeader header, std::string_view payload);
// The XXH64 hash of the pieces and then the key, as if they were one run of bytes.
uint64_t Skein2Hash(std::initializer_list<std::string_view> pieces, std::string_view key,
                    uint64_t seed);
// SESSION_ACCESS_DENIED when the header's signature is another one.
SessionStatus verifySignatureV5(const MsgHeader& header, std::string_view payload);

// All bytes or an error: SESSION_SOCKET_CLOSED when the peer is gone, SESSION_TIMEOUT when the
// deadline has passed, else SESSION_SOCKET_ERROR.
SessionStatus send_wrap(int descriptor, std::string_view bytes, Deadline deadline);
SessionStatus recv_wrap(int descriptor, std::span<char> buffer, Deadline deadline);
// Reads the rest of a payload. It grows as the bytes come, so that an announced length costs
// nothing.
SessionStatus receivePayload(int descriptor, uint32_t length, ShreddedBytes& payload,
                             Deadline deadline);

// Numbers one after the other, as the two sides exchange them before the first message.
template <class... Numbers>
SessionStatus sendNumbers(int descriptor, Deadline deadline, Numbers... numbers) {
    char bytes[(sizeof numbers + ...)];
    char* end = bytes;
    ((memcpy(end, &numbers, sizeof numbers), end += sizeof numbers), ...);
    return send_wrap(descriptor, {bytes, sizeof bytes}, deadline);
}

template <class... Numbers>
SessionStatus receiveNumbers(int descriptor, Deadline deadline, Numbers&... numbers) {
    char bytes[(sizeof numbers + ...)];
    const SessionStatus status = recv_wrap(descriptor, bytes, deadline);
    if (status != SESSION_SUCCESS) return status;
    const char* next = bytes;
    ((memcpy(&numbers, next, sizeof numbers), next += sizeof numbers), ...);
    return SESSION_SUCCESS;
}
