/*
 * Runs a client's end of a connection to a daemon's Unix socket. SessionConnect opens the socket
 * and performs the handshake, which fixes the signing mode and payload limit that later calls read
 * from the session. SessionSend then writes a request, waits for its reply unless the request is
 * asynchronous, and answers an authentication challenge on the way without involving the caller.
 * Once an exchange fails, the socket is closed and the session stays unusable, so the caller has
 * to connect again.
 */
#include "client/session.h"

#include <sys/random.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <new>

#include "client/protocol.h"
#include "safe/text.h"
#include "safe/unix_socket.h"

// Owns the descriptor, unlike the daemon's session: destroying the session closes the socket.
struct SessionClientData {
    ~SessionClientData() { disconnect(); }

    // May be called repeatedly, since a descriptor of -1 is skipped. SessionSend and the
    // destructor both rely on that.
    void disconnect() {
        // close may overwrite errno, which would hide the cause of the failure that led here.
        const int error = errno;
        if (descriptor >= 0) close(descriptor);
        descriptor = -1;
        errno = error;
    }

    int descriptor = -1;
    MsgDefinitionHandle table;
    uint32_t version = 0;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    bool isSigning = false;
    // Versions 2 and 3 announce no limit in the handshake and keep this value, so the limit checks
    // let their messages through. Versions 4 and 5 overwrite it with the daemon's number.
    uint32_t maxPayload = UINT32_MAX;
    int64_t processId = 0;
    uint32_t sequenceNumber = 0;
};

namespace {

// Sends version, length and setting in one message of 4 + 2 + 2 = 8 bytes, the length that
// CLIENT_HELLO_LENGTH announces.
SessionStatus greetVersion5(SessionClientData& session, Deadline deadline) {
    // A failed send needs no check: reading the answer fails too.
    sendNumbers(session.descriptor, deadline, session.version, CLIENT_HELLO_LENGTH,
                static_cast<uint16_t>(session.signSetting));
    uint32_t accepted;
    // The first number is read alone because a daemon that refuses the version sends only a 4-byte
    // zero. Waiting for the full 16 bytes would then end in a socket error or a time-out instead
    // of SESSION_WRONG_PROTOCOL.
    SessionStatus status = receiveNumbers(session.descriptor, deadline, accepted);
    if (status != SESSION_SUCCESS) return status;
    if (accepted != 1) return SESSION_WRONG_PROTOCOL;

    uint16_t length, serverSetting;
    uint32_t refusal;
    status = receiveNumbers(session.descriptor, deadline, session.maxPayload, length, refusal,
                            serverSetting);
    if (status != SESSION_SUCCESS) return status;
    if (length != SERVER_HELLO_LENGTH) return SESSION_BAD_MSG_LEN;
    // The daemon's verdict comes first. If it accepted, the client applies agreeOnSigning to the
    // same two settings in the same order, so both sides arrive at the same `isSigning`.
    if (refusal != SESSION_SUCCESS) return static_cast<SessionStatus>(refusal);
    return agreeOnSigning(session.signSetting, serverSetting, session.isSigning);
}

SessionStatus greet(SessionClientData& session, Deadline deadline) {
    if (session.version == 5) return greetVersion5(session, deadline);
    sendNumbers(session.descriptor, deadline, session.version);
    uint32_t accepted;
    const SessionStatus status = receiveNumbers(session.descriptor, deadline, accepted);
    if (status != SESSION_SUCCESS) return status;
    if (accepted != 1) return SESSION_INVALID_MSG;
    // Version 4 sends its payload limit right after the 1. It must be consumed here, or its bytes
    // would be taken for the start of the first reply.
    return session.version == 4 ? receiveNumbers(session.descriptor, deadline, session.maxPayload)
                                : SESSION_SUCCESS;
}

SessionStatus statusOfConnect(int error) {
    switch (error) {
        case EAGAIN:
            return SESSION_CONNECT_TIMEOUT;
        // The process or the whole system has run out of file descriptors, so no socket could be
        // created.
        case EMFILE:
        case ENFILE:
            return SESSION_CANNOT_OPEN_SOCKET;
        default:
            return SESSION_SOCKET_ERROR;
    }
}

// On failure the descriptor may be left open in the session; SessionConnect then destroys the
// session, which closes it.
SessionStatus open(SessionClientData& session, std::string_view path, Deadline deadline) {
    session.descriptor = connectToSocket(path, SOCK_STREAM, deadline);
    if (session.descriptor < 0) return statusOfConnect(errno);
    if (const SessionStatus status = greet(session, deadline); status != SESSION_SUCCESS)
        return status;

    // Set before the sequence number, which falls back to it when getrandom has no bytes ready.
    // From version 4 on, checkReply expects both numbers back in the reply.
    session.processId = getpid();
    // The sequence number only matches replies to requests, so it need not be random.
    if (getrandom(&session.sequenceNumber, sizeof session.sequenceNumber, GRND_NONBLOCK) < 0)
        session.sequenceNumber = static_cast<uint32_t>(session.processId);
    // Daemons may ask for the credentials with a message.
    const int on = 1;
    setsockopt(session.descriptor, SOL_SOCKET, SO_PASSCRED, &on, sizeof on);
    // receiveHeader counts on this time-out when it reads a client's socket, because its read may
    // block. That is why failing to set it fails the connection.
    const timeval limit{CLIENT_RECEIVE_LIMIT.count(), 0};
    if (setsockopt(session.descriptor, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit) != 0)
        return SESSION_SOCKET_ERROR;
    return SESSION_SUCCESS;
}

// A signature that is present is verified even if signing was not agreed on. A reply without one
// passes only if it was not.
SessionStatus checkSignature(const SessionClientData& session, const MsgHeader& header,
                             std::string_view payload) {
    if (header.flags & MSG_IS_SIGNED) return verifySignatureV5(header, payload);
    return session.isSigning ? SESSION_ACCESS_DENIED : SESSION_SUCCESS;
}

// Checks that `header` belongs to the last request, and returns the daemon's status from it.
SessionStatus checkReply(const SessionClientData& session, const MsgHeader& header) {
    const SessionStatus status = checkHeader(header, session.version);
    // Versions 2 and 3 carry no process id, sequence number or status. Comparing the defaults of
    // those fields with the session's values would reject good replies.
    if (status != SESSION_SUCCESS || session.version < 4) return status;
    if (header.processId != session.processId) return SESSION_PID_MISMATCH;
    if (header.sequenceNumber != session.sequenceNumber) return SESSION_SEQUENCE_NUM_MISMATCH;
    // The status is examined before the length because a refusal has an empty payload: a reply
    // with SESSION_ACCESS_DENIED and length 0 must be reported as denied, not as
    // SESSION_BAD_MSG_LEN.
    if (header.status != SESSION_SUCCESS) return static_cast<SessionStatus>(header.status);
    return header.payloadLength > 0 ? SESSION_SUCCESS : SESSION_BAD_MSG_LEN;
}

// Returns null exactly when `status` is a failure. Each step runs only if the ones before it
// succeeded, so the first error is the one reported.
MsgHandle receiveReply(const SessionClientData& session, Deadline deadline, SessionStatus& status) {
    MsgHeader header;
    ShreddedBytes payload;
    status = receiveHeader(session.descriptor, session.version, Socket::ofClient, header, payload,
                           deadline);
    // A version 5 header is checked after the payload is read, because the signature covers both.
    if (status == SESSION_SUCCESS && session.version < 5) status = checkReply(session, header);
    // Version 4 replies are held to the fixed limit, whatever number the daemon announced for
    // requests. With 0x100000, a reply of 1 MiB is accepted and one byte more is refused.
    const uint32_t limit = session.version == 4 ? MSG_MAX_PAYLOAD : session.maxPayload;
    if (status == SESSION_SUCCESS && header.payloadLength > limit) status = SESSION_BAD_MSG_LEN;
    if (status == SESSION_SUCCESS)
        status = receivePayload(session.descriptor, header.payloadLength, payload, deadline);
    if (status == SESSION_SUCCESS && session.version == 5) {
        // The signature comes first, so that the process id, sequence number and status are judged
        // only in a header that arrived intact.
        status = checkSignature(session, header, payload);
        if (status == SESSION_SUCCESS) status = checkReply(session, header);
    }
    if (status != SESSION_SUCCESS) return nullptr;

    MsgStatus valid;
    MsgHandle reply = MsgNewFromData(std::move(payload), session.table, valid);
    if (!reply) status = SESSION_SOCKET_ERROR;
    return reply;
}

// `request` must begin with MSG_HEADER_ROOM bytes reserved for the header; a shorter span would
// make the unsigned length below wrap around. The header is written into that room, so the
// caller's message is modified.
MsgHandle exchange(SessionClientData& session, std::span<char> request, bool async,
                   Deadline deadline, SessionStatus& status) {
    MsgHeader header;
    header.headerLength = headerLengthOf(session.version);
    header.version = session.version;
    header.processId = session.processId;
    header.sequenceNumber = session.sequenceNumber;
    header.time = wallSeconds();
    header.payloadLength = static_cast<uint32_t>(request.size() - MSG_HEADER_ROOM);
    if (async) header.flags |= MSG_HAS_NO_REPLY;
    if (session.isSigning) {
        header.flags |= MSG_IS_SIGNED;
        const auto payload = request.subspan(MSG_HEADER_ROOM);
        // Computed last, when the flags, the time and the length have their final values. The
        // daemon repeats the calculation on the header it receives, so a later change to a signed
        // field would make it refuse the request.
        header.signature = generateSignatureV5(header, {payload.data(), payload.size()});
    }
    status =
        send_wrap(session.descriptor, copyHeader2Buf(header, session.version, request), deadline);
    // An asynchronous request yields null together with SESSION_SUCCESS, so callers must look at
    // `status` to tell it from a failure.
    if (status != SESSION_SUCCESS || async) return nullptr;
    return receiveReply(session, deadline, status);
}

// Answers an authentication challenge with an empty message, from which the daemon reads the
// credentials. The daemon's answer to that message is the reply to the original request.
MsgHandle ClientProcessAuth(SessionClientData& session, Deadline deadline, SessionStatus& status) {
    MsgStatus built;
    const MsgHandle answer = MsgNew(quorad::_ProcessAuthChallenge2, session.table, built);
    if (MsgComplete(answer) != MSG_SUCCESS) {
        status = SESSION_PROCESS_AUTH_FAILED;
        return nullptr;
    }
    return exchange(session, MsgGetData(answer), false, deadline, status);
}

}  // namespace

// Returns string literals, which the caller must not free. A code without a case here, such as
// SESSION_PID_NOSUPP, gives null, so test the result before printing it.
const char* SessionErr2Str(int status) {
    switch (status) {
        case SESSION_PATH_DOES_NOT_EXIST:
            return "Socket path does not exist";
        case SESSION_CANNOT_OPEN_SOCKET:
            return "Cannot open socket";
        case SESSION_WRONG_PROTOCOL:
            return "Wrong protocol in handshake";
        case SESSION_MSG_VERS_MISMATCH:
            return "Message table version mismatch";
        case SESSION_SOCKET_CLOSED:
            return "Socket closed";
        case SESSION_SOCKET_ERROR:
            return "Socket error";
        case SESSION_INVALID_MSG:
            return "Invalid message handle or operation";
        case SESSION_OUT_OF_MEMORY:
            return "Out of memory";
        case SESSION_TIMEOUT:
            return "Timeout during operation";
        case SESSION_PROCESS_AUTH_FAILED:
            return "Process authentication failed";
        case SESSION_IDENTITY_UNKNOWN:
            return "Process identity is not known at this point";
        case SESSION_BAD_HANDLE:
            return "Bad or invalid session handle";
        case SESSION_BAD_TIMEOUT:
            return "A timeout value is required";
        case SESSION_BAD_MAGIC:
            return "Bad magic number in communication, potential network or byte order issue";
        case SESSION_NO_SPACE_ON_TMP:
            return "Temporary storage is running out of space";
        case SESSION_CANNOT_OPEN_FILE:
            return "Cannot open file";
        case SESSION_FILE_ERROR:
            return "File operation error";
        case SESSION_BAD_MSG_LEN:
            return "Bad message length";
        case SESSION_CONNECT_TIMEOUT:
            return "Timeout while connecting";
        case SESSION_BAD_HEADER:
            return "Bad or invalid message header";
        case SESSION_BAD_HEADER_LEN:
            return "Bad or invalid message length";
        case SESSION_PID_MISMATCH:
            return "Message version mismatch";
        case SESSION_SEQUENCE_NUM_MISMATCH:
            return "Message sequence number mismatch";
        case SESSION_MODULE_NOT_IMPLEMENTED:
            return "Module is not implemented";
        case SESSION_ACCESS_DENIED:
            return "Access denied";
        case SESSION_SIGNING_DISABLED:
            return "Signing is disabled";
        case SESSION_INVALID_PARAM:
            return "Parameter is invalid";
        case SESSION_WILL_RETRY:
            return "Will retry";
        default:
            return nullptr;
    }
}

// Text that matches neither word, including an empty string, means that signing is disabled.
Skein2MsgSignSetting SignStringToSignSetting(std::string_view text) {
    if (SafeEqualNoCase(text, "required")) return SKEIN2_MSG_SIGNING_REQUIRED;
    return SafeEqualNoCase(text, "allowed") ? SKEIN2_MSG_SIGNING_ALLOWED
                                            : SKEIN2_MSG_SIGNING_DISABLED;
}

void SessionClientClose::operator()(SessionClientData* session) const { delete session; }

SessionClientHandle SessionConnect(std::string_view path, MsgDefinitionHandle table,
                                   Deadline deadline, Skein2MsgSignSetting signSetting,
                                   SessionStatus& status, uint32_t version) {
    status = SESSION_PATH_DOES_NOT_EXIST;
    // Only absolute paths are accepted; a relative one is rejected before a socket is created.
    if (!path.starts_with('/')) return nullptr;
    status = SESSION_OUT_OF_MEMORY;
    SessionClientHandle session(new (std::nothrow) SessionClientData);
    if (!session) return nullptr;
    session->table = table;
    session->signSetting = signSetting;
    // Numbers outside 2 to 4 select version 5: both 0 and 9 become 5, while 3 stays 3.
    session->version = version >= 2 && version <= 4 ? version : 5;
    status = open(*session, path, deadline);
    return status == SESSION_SUCCESS ? std::move(session) : nullptr;
}

// `status` is set ahead of each test to the error which that test would report. These early
// returns send nothing, so they leave the connection open and the sequence number unchanged.
MsgHandle SessionSend(const SessionClientHandle& session, const MsgHandle& request,
                      Deadline deadline, SessionStatus& status) {
    status = SESSION_BAD_HANDLE;
    if (!session) return nullptr;
    status = SESSION_SOCKET_CLOSED;
    if (session->descriptor < 0) return nullptr;
    const std::span<char> bytes = MsgGetData(request);
    status = SESSION_INVALID_MSG;
    if (bytes.empty()) return nullptr;
    status = SESSION_BAD_MSG_LEN;
    // The limit applies to the payload alone, so the header room is subtracted first.
    if (bytes.size() - MSG_HEADER_ROOM > session->maxPayload) return nullptr;

    bool async = false;
    uint16_t type = 0;
    MsgHandle reply;
    if (MsgReadDoAsync(request, async) == MSG_SUCCESS)
        reply = exchange(*session, bytes, async, deadline, status);
    // The daemon may answer with a challenge instead of a reply. The answer to the challenge then
    // brings the real reply, which replaces it.
    if (reply && MsgReadMsgType(reply, type) == MSG_SUCCESS &&
        type == quorad::_ProcessAuthChallenge2)
        reply = ClientProcessAuth(*session, deadline, status);
    // Advanced only now because the answer to a challenge must carry the same number as the
    // original request: the daemon answers with that request's header. Wrapping from 0xFFFFFFFF to
    // 0 is harmless, since numbers are only compared for equality.
    ++session->sequenceNumber;
    // After a failure, part of a message or a late reply may still be in the stream, and the next
    // request would read it as its own reply.
    if (status != SESSION_SUCCESS) session->disconnect();
    return reply;
}

SessionStatus SessionIsConnected(const SessionClientHandle& session) {
    if (!session) return SESSION_BAD_HANDLE;
    if (session->descriptor < 0) return SESSION_SOCKET_CLOSED;
    char byte;
    // MSG_PEEK leaves the byte in place for the next reply, and MSG_DONTWAIT keeps the call from
    // blocking. A result of 0 means that the daemon has closed its end, while EAGAIN means that
    // the connection is open but idle.
    const ssize_t waiting = recv(session->descriptor, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
    return waiting > 0 || (waiting < 0 && errno == EAGAIN) ? SESSION_SUCCESS
                                                           : SESSION_SOCKET_CLOSED;
}
