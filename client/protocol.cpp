#include "client/protocol.h"

#include <limits.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>

#define XXH_INLINE_ALL
#include <xxhash.h>

#include "safe/wait.h"

namespace {

// Calls `field` for each field in the order in which the version has them, without gaps.
template <class Header, class Field>
void eachField(Header& header, uint32_t version, Field field) {
    field(header.magic);
    if (version >= 4) {
        field(header.headerLength);
        field(header.version);
        field(header.processId);
        field(header.sequenceNumber);
        field(header.time);
    }
    if (version >= 5) {
        field(header.flags);
        field(header.signature);
        field(header.status);
    }
    field(header.payloadLength);
}

void writeHeader(MsgHeader header, uint32_t version, char* bytes) {
    // Versions 2 and 3 count the header in.
    if (version < 4) header.payloadLength += headerLengthOf(version);
    eachField(header, version, [&](const auto& field) {
        memcpy(bytes, &field, sizeof field);
        bytes += sizeof field;
    });
}

// Neither of the two waits. Pipes have no flag that says so, so they are asked first.
ssize_t sendSome(int descriptor, std::string_view bytes) {
    const ssize_t sent = send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent >= 0 || errno != ENOTSOCK) return sent;
    if (IOWait(descriptor, 0, POLLOUT) == 0) {
        errno = EAGAIN;
        return -1;
    }
    return write(descriptor, bytes.data(), std::min<size_t>(bytes.size(), PIPE_BUF));
}

ssize_t receiveSome(int descriptor, std::span<char> buffer) {
    const ssize_t received = recv(descriptor, buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (received >= 0 || errno != ENOTSOCK) return received;
    if (IOWait(descriptor, 0, POLLIN) == 0) {
        errno = EAGAIN;
        return -1;
    }
    return read(descriptor, buffer.data(), buffer.size());
}

// Calls `attempt` with what is left to do until all is done.
template <class Bytes, class Attempt>
SessionStatus transfer(int descriptor, short event, Bytes bytes, Deadline deadline,
                       Attempt attempt) {
    while (!bytes.empty()) {
        const ssize_t done = attempt(descriptor, bytes);
        if (done > 0) {
            bytes = Bytes(bytes.data() + done, bytes.size() - done);
        } else if (done == 0 || errno == EPIPE) {
            return SESSION_SOCKET_CLOSED;
        } else if (errno == EAGAIN) {
            const int ready = waitFor(descriptor, event, deadline);
            if (ready == 0) return SESSION_TIMEOUT;
            if (ready < 0) return errno == 0 ? SESSION_SOCKET_CLOSED : SESSION_SOCKET_ERROR;
        } else if (errno != EINTR) {
            return SESSION_SOCKET_ERROR;
        }
    }
    return SESSION_SUCCESS;
}

}  // namespace

SessionStatus agreeOnSigning(uint16_t client, uint16_t server, bool& isSigning) {
    if (client == SKEIN2_MSG_SIGNING_REQUIRED && !server) return SESSION_SIGNING_DISABLED;
    if (server == SKEIN2_MSG_SIGNING_REQUIRED && !client) return SESSION_ACCESS_DENIED;
    isSigning = client && server;
    return SESSION_SUCCESS;
}

std::string_view copyHeader2Buf(MsgHeader header, uint32_t version, std::span<char> message) {
    const auto bytes = message.subspan(MSG_HEADER_ROOM - headerLengthOf(version));
    writeHeader(header, version, bytes.data());
    return {bytes.data(), bytes.size()};
}

SessionStatus receiveHeader(int descriptor, uint32_t version, MsgHeader& header,
                            Deadline deadline) {
    char buffer[MSG_HEADER_ROOM];
    const SessionStatus status =
        recv_wrap(descriptor, std::span(buffer, headerLengthOf(version)), deadline);
    if (status != SESSION_SUCCESS) return status;
    const char* bytes = buffer;
    eachField(header, version, [&](auto& field) {
        memcpy(&field, bytes, sizeof field);
        bytes += sizeof field;
    });
    if (version >= 4) return SESSION_SUCCESS;
    if (header.magic != MSG_MAGIC) return SESSION_BAD_MAGIC;
    if (header.payloadLength < headerLengthOf(version)) return SESSION_BAD_MSG_LEN;
    header.payloadLength -= headerLengthOf(version);
    return SESSION_SUCCESS;
}

SessionStatus checkHeader(const MsgHeader& header, uint32_t version) {
    if (header.magic != MSG_MAGIC) return SESSION_BAD_MAGIC;
    if (version < 4) return SESSION_SUCCESS;
    if (header.headerLength != headerLengthOf(version)) return SESSION_BAD_HEADER_LEN;
    if (header.version != version) return SESSION_MSG_VERS_MISMATCH;
    return SESSION_SUCCESS;
}

uint64_t generateSignatureV5(MsgHeader header, std::string_view payload) {
    header.signature = 0;
    char bytes[MSG_HEADER_ROOM];
    writeHeader(header, 5, bytes);

    uint8_t key[20];
    const uint32_t number = header.sequenceNumber + SIGNATURE_ADDEND;
    memcpy(key, &number, 4);
    memcpy(key + 4, &header.processId, 8);
    memcpy(key + 12, &header.time, 8);
    for (uint8_t& byte : key) byte ^= SIGNATURE_MASK;

    XXH64_state_t hash;
    XXH64_reset(&hash, header.sequenceNumber);
    XXH64_update(&hash, bytes, sizeof bytes);
    XXH64_update(&hash, payload.data(), payload.size());
    XXH64_update(&hash, key, sizeof key);
    return XXH64_digest(&hash);
}

SessionStatus verifySignatureV5(const MsgHeader& header, std::string_view payload) {
    return header.signature == generateSignatureV5(header, payload) ? SESSION_SUCCESS
                                                                    : SESSION_ACCESS_DENIED;
}

SessionStatus send_wrap(int descriptor, std::string_view bytes, Deadline deadline) {
    return transfer(descriptor, POLLOUT, bytes, deadline, sendSome);
}

SessionStatus recv_wrap(int descriptor, std::span<char> buffer, Deadline deadline) {
    return transfer(descriptor, POLLIN, buffer, deadline, receiveSome);
}

SessionStatus receivePayload(int descriptor, uint32_t length, ShreddedBytes& payload,
                             Deadline deadline) {
    constexpr size_t STEP = 0x10000;
    try {
        while (payload.size() < length) {
            const size_t before = payload.size();
            payload.resize(std::min<size_t>(length, before + STEP));
            const SessionStatus status =
                recv_wrap(descriptor, std::span(payload).subspan(before), deadline);
            if (status != SESSION_SUCCESS) return status;
        }
    } catch (const std::exception&) {
        return SESSION_OUT_OF_MEMORY;
    }
    return SESSION_SUCCESS;
}
