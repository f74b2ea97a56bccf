#include "client/protocol.h"

#include <limits.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <utility>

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

// `sendSome` and `receiveSome` don't block, unless the `flags` of the latter allow it. Pipes have
// no MSG_DONTWAIT, so they are polled first.
ssize_t sendSome(int descriptor, std::string_view bytes) {
    const ssize_t sent = send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent >= 0 || errno != ENOTSOCK) return sent;
    if (IOWait(descriptor, 0, POLLOUT) == 0) {
        errno = EAGAIN;
        return -1;
    }
    return write(descriptor, bytes.data(), std::min<size_t>(bytes.size(), PIPE_BUF));
}

ssize_t receiveSome(int descriptor, std::span<char> buffer, int flags) {
    const ssize_t received = recv(descriptor, buffer.data(), buffer.size(), flags);
    if (received >= 0 || errno != ENOTSOCK) return received;
    if (IOWait(descriptor, 0, POLLIN) == 0) {
        errno = EAGAIN;
        return -1;
    }
    return read(descriptor, buffer.data(), buffer.size());
}

SessionStatus waitUntil(int descriptor, short event, Deadline deadline) {
    const int ready = waitFor(descriptor, event, deadline);
    if (ready > 0) return SESSION_SUCCESS;
    if (ready == 0) return SESSION_TIMEOUT;
    return errno == 0 ? SESSION_SOCKET_CLOSED : SESSION_SOCKET_ERROR;
}

// Calls `attempt` with the number of bytes that are done until there are enough.
template <class Attempt>
SessionStatus transfer(int descriptor, short event, size_t enough, size_t& done, Deadline deadline,
                       Attempt attempt) {
    while (done < enough) {
        const ssize_t more = attempt(done);
        if (more > 0) {
            done += more;
        } else if (more == 0 || errno == EPIPE) {
            return SESSION_SOCKET_CLOSED;
        } else if (errno == EAGAIN) {
            const SessionStatus status = waitUntil(descriptor, event, deadline);
            if (status != SESSION_SUCCESS) return status;
        } else if (errno != EINTR) {
            return SESSION_SOCKET_ERROR;
        }
    }
    return SESSION_SUCCESS;
}

// Receives until `done` reaches `enough`. Only the first attempt uses `firstFlags` and so may
// block; otherwise trickling bytes or signals could extend the wait beyond the deadline.
SessionStatus receiveAtLeast(int descriptor, std::span<char> buffer, size_t enough, size_t& done,
                             Deadline deadline, int firstFlags) {
    return transfer(descriptor, POLLIN, enough, done, deadline, [&](size_t before) {
        return receiveSome(descriptor, buffer.subspan(before),
                           std::exchange(firstFlags, MSG_DONTWAIT));
    });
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

SessionStatus receiveHeader(int descriptor, uint32_t version, Socket socket, MsgHeader& header,
                            ShreddedBytes& payload, Deadline deadline) {
    const size_t length = headerLengthOf(version);
    char buffer[1024];
    const std::span room(buffer, socket == Socket::ofClient ? sizeof buffer : length);
    // The message has rarely arrived yet, and blocking in `recv` is quicker than polling first.
    const bool mayWait = deadline.isNever() || (socket == Socket::ofClient &&
                                                deadline.remaining() > CLIENT_RECEIVE_LIMIT);
    SessionStatus status = mayWait ? SESSION_SUCCESS : waitUntil(descriptor, POLLIN, deadline);
    size_t received = 0;
    if (status == SESSION_SUCCESS)
        status = receiveAtLeast(descriptor, room, length, received, deadline,
                                mayWait ? 0 : MSG_DONTWAIT);
    if (status != SESSION_SUCCESS) return status;
    const char* bytes = buffer;
    eachField(header, version, [&](auto& field) {
        memcpy(&field, bytes, sizeof field);
        bytes += sizeof field;
    });
    try {
        payload.assign(buffer + length, received - length);
    } catch (const std::exception&) {
        status = SESSION_OUT_OF_MEMORY;
    }
    explicit_bzero(buffer, received);
    if (version >= 4) return status;
    if (header.magic != MSG_MAGIC) return SESSION_BAD_MAGIC;
    if (header.payloadLength < length) return SESSION_BAD_MSG_LEN;
    header.payloadLength -= length;
    return status;
}

SessionStatus checkHeader(const MsgHeader& header, uint32_t version) {
    if (header.magic != MSG_MAGIC) return SESSION_BAD_MAGIC;
    if (version < 4) return SESSION_SUCCESS;
    if (header.headerLength != headerLengthOf(version)) return SESSION_BAD_HEADER_LEN;
    if (header.version != version) return SESSION_MSG_VERS_MISMATCH;
    return SESSION_SUCCESS;
}

uint64_t Skein2Hash(std::initializer_list<std::string_view> pieces, std::string_view key,
                    uint64_t seed) {
    XXH64_state_t hash;
    XXH64_reset(&hash, seed);
    for (const std::string_view piece : pieces) XXH64_update(&hash, piece.data(), piece.size());
    XXH64_update(&hash, key.data(), key.size());
    return XXH64_digest(&hash);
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

    return Skein2Hash({{bytes, sizeof bytes}, payload}, {reinterpret_cast<char*>(key), sizeof key},
                      header.sequenceNumber);
}

SessionStatus verifySignatureV5(const MsgHeader& header, std::string_view payload) {
    return header.signature == generateSignatureV5(header, payload) ? SESSION_SUCCESS
                                                                    : SESSION_ACCESS_DENIED;
}

SessionStatus send_wrap(int descriptor, std::string_view bytes, Deadline deadline) {
    size_t done = 0;
    return transfer(descriptor, POLLOUT, bytes.size(), done, deadline,
                    [&](size_t before) { return sendSome(descriptor, bytes.substr(before)); });
}

SessionStatus recv_wrap(int descriptor, std::span<char> buffer, Deadline deadline) {
    size_t done = 0;
    return receiveAtLeast(descriptor, buffer, buffer.size(), done, deadline, MSG_DONTWAIT);
}

SessionStatus receivePayload(int descriptor, uint32_t length, ShreddedBytes& payload,
                             Deadline deadline) {
    constexpr size_t STEP = 0x10000;
    if (payload.size() > length) return SESSION_BAD_MSG_LEN;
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
