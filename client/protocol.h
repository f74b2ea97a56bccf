// What both ends of the local RPC protocol share: the header before each message, its signature,
// and the transfer of bytes. All numbers are in the host's byte order.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "client/session.h"

constexpr uint32_t MSG_MAGIC = 0xABCD8012;
// The largest payload that a daemon takes.
constexpr uint32_t MSG_MAX_PAYLOAD = 0x100000;

enum MsgHeaderFlag : uint16_t {
    MSG_IS_SIGNED = 1,
    MSG_HAS_NO_REPLY = 2,
};

// The fields of version 5. Versions 2 and 3 only know the magic and the total length, version 4
// lacks flags, signature and status.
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

// 8, 34 or 48 bytes.
size_t headerLengthOf(uint32_t version);

// Both take the layout from `version`; `bytes` holds that version's header length.
void copyHeader2Buf(const MsgHeader& header, uint32_t version, char* bytes);
MsgHeader headerFromBuf(uint32_t version, const char* bytes);

// Whether magic, header length and version are those of `version`.
SessionStatus checkHeader(const MsgHeader& header, uint32_t version);

// The signature guards against accidents, not against attackers: its key is made of the header's
// own fields. Who the peer is, only the socket's credentials tell.
uint64_t generateSignatureV5(const MsgHeader& header, std::string_view payload);
// SESSION_ACCESS_DENIED when the header's signature is another one.
SessionStatus verifySignatureV5(const MsgHeader& header, std::string_view payload);

// All bytes or an error: SESSION_SOCKET_CLOSED when the peer is gone, SESSION_TIMEOUT when the
// deadline passed, SESSION_SOCKET_ERROR. Sockets and pipes.
SessionStatus send_wrap(int descriptor, std::string_view bytes, Deadline deadline);
SessionStatus recv_wrap(int descriptor, std::span<char> buffer, Deadline deadline);
// The same into a buffer that grows as the bytes come, so that an announced length costs nothing.
SessionStatus receivePayload(int descriptor, uint32_t length, ShreddedBytes& payload,
                             Deadline deadline);
