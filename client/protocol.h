// The wire level of the local RPC protocol, shared by clients and servers: the message header, its
// signature, and the transfer of bytes. All numbers are in the host's byte order.
#pragma once

#include <chrono>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "client/session.h"

constexpr uint32_t MSG_MAGIC = 0xABCD8012;
// The largest payload that a daemon accepts, in bytes.
constexpr uint32_t MSG_MAX_PAYLOAD = 0x100000;

// The lengths of the two handshake messages of version 5.
constexpr uint16_t CLIENT_HELLO_LENGTH = 8;
constexpr uint16_t SERVER_HELLO_LENGTH = 16;

// Sets `isSigning` from the Skein2MsgSignSetting of the client and of the server. Fails when one
// side requires signing and the other has disabled it.
SessionStatus agreeOnSigning(uint16_t client, uint16_t server, bool& isSigning);

enum MsgHeaderFlag : uint16_t {
    MSG_IS_SIGNED = 1,
    MSG_HAS_NO_REPLY = 2,
};

// The message header of version 5. Version 4 lacks `flags`, `signature` and `status`; versions 2
// and 3 have only `magic` and the length.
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

// Writes `header`, in the layout of `version`, into the header room of `message` so that it ends
// where the payload begins. Returns the bytes to send: the header and the payload.
std::string_view copyHeader2Buf(MsgHeader header, uint32_t version, std::span<char> message);

// Says whose socket `receiveHeader` reads. A client's socket has CLIENT_RECEIVE_LIMIT as its
// receive time-out and holds at most one reply, so reading may block and may go past the header. On
// a server's socket only the header is read, because the daemon may poll it for the next request.
enum class Socket { ofClient, ofServer };
constexpr std::chrono::seconds CLIENT_RECEIVE_LIMIT{1};

// Reads the next header. Any payload bytes that were read with it are put into `payload`. The
// header is validated only for versions 2 and 3; for later versions call `checkHeader`.
SessionStatus receiveHeader(int descriptor, uint32_t version, Socket socket, MsgHeader& header,
                            ShreddedBytes& payload, Deadline deadline);
// Checks the magic number, and from version 4 on the header length and version fields.
SessionStatus checkHeader(const MsgHeader& header, uint32_t version);

// The signature of version 5 detects corruption, not attackers: its key consists of header fields
// and these two public constants. Only the socket's credentials (SO_PEERCRED) identify a peer.
constexpr uint32_t SIGNATURE_ADDEND = 0x5DEECE66;
constexpr uint8_t SIGNATURE_MASK = 0xA7;
uint64_t generateSignatureV5(MsgHeader header, std::string_view payload);
// Returns the XXH64 hash of the concatenation of `pieces` and `key`.
uint64_t Skein2Hash(std::initializer_list<std::string_view> pieces, std::string_view key,
                    uint64_t seed);
// Returns SESSION_ACCESS_DENIED when `header.signature` does not match the header and payload.
SessionStatus verifySignatureV5(const MsgHeader& header, std::string_view payload);

// These send or receive all the bytes. They return SESSION_SOCKET_CLOSED when the peer is gone,
// SESSION_TIMEOUT at the deadline, and SESSION_SOCKET_ERROR after any other failure.
SessionStatus send_wrap(int descriptor, std::string_view bytes, Deadline deadline);
SessionStatus recv_wrap(int descriptor, std::span<char> buffer, Deadline deadline);
// Receives bytes until `payload` holds `length` of them. The buffer grows as they arrive, so a peer
// can't use up memory just by announcing a large length.
SessionStatus receivePayload(int descriptor, uint32_t length, ShreddedBytes& payload,
                             Deadline deadline);

// These send and receive integers without padding between them, as the handshake needs.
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
