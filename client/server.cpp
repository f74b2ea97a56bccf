/*
 * Runs a daemon's end of a connection: a handshake settles the protocol version and whether
 * messages are signed, then requests are read and answered one at a time. SessionAccept must come
 * first, since it creates the session state that the other functions share. SessionRecv stores the
 * request's header there and SessionServerSend builds the reply header from it, so a reply has to
 * be sent before the next request is read. The peer's identity is established only when a request
 * type demands it, and is then kept until it is cleared.
 */
#include "client/server.h"

#include <sys/socket.h>
#include <sys/stat.h>

#include <cerrno>
#include <new>

#include "client/peer_identity.h"
#include "client/protocol.h"
#include "safe/host.h"

struct SessionServerData {
    // SessionAccept fills the first four fields by position, so their order must match its
    // initializer.
    int readDescriptor;
    int writeDescriptor;
    MsgDefinitionHandle table;
    Skein2MsgSignSetting signSetting;
    uint32_t version = 0;
    bool isSigning = false;
    // The header of the last request. The reply copies most of its fields.
    MsgHeader header{};
    bool isIdentityKnown = false;
    // The peer is being challenged, and may send nothing but its answers.
    bool isAuthenticating = false;
    // These two hold the peer's ids only while `isIdentityKnown` is true.
    uid_t user = static_cast<uid_t>(-1);
    gid_t group = static_cast<gid_t>(-1);
};

namespace {

// receiveVersion has already consumed the 4-byte version, so only the length and the setting are
// left of the client's hello: 4 + 2 + 2 = 8, which is CLIENT_HELLO_LENGTH.
SessionStatus greetVersion5(SessionServerData& session, Deadline deadline) {
    uint16_t length, clientSetting;
    SessionStatus status = receiveNumbers(session.readDescriptor, deadline, length, clientSetting);
    if (status != SESSION_SUCCESS) return status;
    uint16_t setting = 0;
    uint32_t refusal = SESSION_BAD_MSG_LEN;
    if (length == CLIENT_HELLO_LENGTH) {
        setting = session.signSetting;
        refusal = agreeOnSigning(clientSetting, setting, session.isSigning);
    }
    // The answer is sent even on a refusal, so that the client can read the reason from it. Its
    // fields add up to SERVER_HELLO_LENGTH: 4 + 4 + 2 + 4 + 2 = 16.
    status = sendNumbers(session.writeDescriptor, deadline, uint32_t{1}, MSG_MAX_PAYLOAD,
                         SERVER_HELLO_LENGTH, refusal, setting);
    // A refusal that was delivered successfully must still fail the handshake, so it outranks the
    // result of sending.
    return refusal == SESSION_SUCCESS ? status : static_cast<SessionStatus>(refusal);
}

SessionStatus greet(SessionServerData& session, Deadline deadline) {
    switch (session.version) {
        case 5:
            return greetVersion5(session, deadline);
        case 4:
            return sendNumbers(session.writeDescriptor, deadline, uint32_t{1}, MSG_MAX_PAYLOAD);
        default:
            return sendNumbers(session.writeDescriptor, deadline, uint32_t{1});
    }
}

SessionStatus receiveVersion(SessionServerData& session, Deadline deadline) {
    const SessionStatus status = receiveNumbers(session.readDescriptor, deadline, session.version);
    if (status != SESSION_SUCCESS) return status;
    if (session.version < 2 || session.version > 5) return SESSION_WRONG_PROTOCOL;
    // Only version 5 has a signature field, so a daemon that requires signing turns versions 2 to
    // 4 away here. For version 5 the decision waits until greetVersion5 knows the client's
    // setting.
    const bool canSign = session.version == 5;
    return canSign || session.signSetting != SKEIN2_MSG_SIGNING_REQUIRED ? SESSION_SUCCESS
                                                                         : SESSION_ACCESS_DENIED;
}

// Restamps a header that was copied from a request, so that the client's time, signature and
// signed flag don't end up in the reply. Set `status` and `payloadLength` before the call, because
// the signature is computed from the header as it stands here.
void sign(const SessionServerData& session, MsgHeader& header, std::string_view payload) {
    header.time = wallSeconds();
    header.signature = 0;
    header.flags &= ~MSG_IS_SIGNED;
    if (!session.isSigning) return;
    header.flags |= MSG_IS_SIGNED;
    header.signature = generateSignatureV5(header, payload);
}

// A request without a valid signature is refused, and the client may send another one.
SessionStatus refuse(const SessionServerData& session, Deadline deadline) {
    // This client isn't waiting for an answer and would read a refusal in place of the reply to
    // its next request.
    if (session.header.flags & MSG_HAS_NO_REPLY) return SESSION_ACCESS_DENIED;
    MsgHeader header = session.header;
    header.flags = 0;
    header.status = SESSION_ACCESS_DENIED;
    header.payloadLength = 0;
    sign(session, header, {});
    char room[MSG_HEADER_ROOM];
    const SessionStatus status =
        send_wrap(session.writeDescriptor, copyHeader2Buf(header, session.version, room), deadline);
    // SESSION_WILL_RETRY promises a usable session, so it is returned only if the refusal went
    // out.
    return status == SESSION_SUCCESS ? SESSION_WILL_RETRY : status;
}

SessionStatus checkRequest(const SessionServerData& session, std::string_view payload,
                           Deadline deadline) {
    const MsgHeader& header = session.header;
    if (session.version == 5) {
        const bool isSigned = header.flags & MSG_IS_SIGNED;
        // A signed request is verified even if signing was not agreed on; an unsigned one is
        // refused only if it was.
        if (isSigned ? verifySignatureV5(header, payload) != SESSION_SUCCESS : session.isSigning)
            return refuse(session, deadline);
    }
    const SessionStatus status = checkHeader(header, session.version);
    if (status != SESSION_SUCCESS) return status;
    if (header.status != SESSION_SUCCESS) return static_cast<SessionStatus>(header.status);
    return header.payloadLength > 0 ? SESSION_SUCCESS : SESSION_BAD_MSG_LEN;
}

MsgHandle receiveRequest(SessionServerData& session, Deadline deadline, SessionStatus& status) {
    MsgHeader& header = session.header;
    ShreddedBytes payload;
    status = receiveHeader(session.readDescriptor, session.version, Socket::ofServer, header,
                           payload, deadline);
    // A version 5 header is checked after the payload is read, because the signature covers both.
    if (status == SESSION_SUCCESS && session.version < 5)
        status = checkRequest(session, {}, deadline);
    // This must come before receivePayload: a version 5 header is still unchecked here, and its
    // 32-bit length can announce almost 4 GiB. A length of 0x100000 passes, 0x100001 does not.
    if (status == SESSION_SUCCESS && header.payloadLength > MSG_MAX_PAYLOAD)
        status = SESSION_BAD_MSG_LEN;
    if (status == SESSION_SUCCESS)
        status = receivePayload(session.readDescriptor, header.payloadLength, payload, deadline);
    if (status == SESSION_SUCCESS && session.version == 5)
        status = checkRequest(session, payload, deadline);
    if (status != SESSION_SUCCESS) return nullptr;

    MsgStatus valid;
    MsgHandle request = MsgNewFromData(std::move(payload), session.table, valid);
    if (!request) status = SESSION_INVALID_MSG;
    return request;
}

// Asks for the credentials of the socket first. Only if that fails, and only for version 2, does
// ServerProcessAuthWithSecFile have to supply the ids. They are stored after success alone, so a
// failed attempt leaves the identity unknown.
SessionStatus authenticate(const SessionServerHandle& session, Deadline deadline) {
    uid_t user;
    gid_t group;
    SessionStatus status = SESSION_SUCCESS;
    if (get_peer_credential(session->readDescriptor, &user, &group) != 0)
        status = session->version == 2
                     ? ServerProcessAuthWithSecFile(session, session->table, deadline, user, group)
                     : SESSION_PROCESS_AUTH_FAILED;
    if (status != SESSION_SUCCESS) return status;
    session->user = user;
    session->group = group;
    session->isIdentityKnown = true;
    return SESSION_SUCCESS;
}

}  // namespace

void SessionServerClose::operator()(SessionServerData* session) const { delete session; }

SessionServerHandle SessionAccept(int readDescriptor, int writeDescriptor, Deadline deadline,
                                  MsgDefinitionHandle table, Skein2MsgSignSetting signSetting,
                                  SessionStatus& status) {
    struct stat ignored;
    status = SESSION_BAD_HANDLE;
    // This only tests that the descriptor is open; what fstat reports about it is not used.
    if (fstat(readDescriptor, &ignored) != 0) return nullptr;
    SessionServerHandle session(
        new (std::nothrow) SessionServerData{readDescriptor, writeDescriptor, table, signSetting});
    status = session ? receiveVersion(*session, deadline) : SESSION_OUT_OF_MEMORY;
    if (status != SESSION_SUCCESS) {
        // Zero, where an accepted client would read 1, is the refusal. The result of sending it is
        // ignored because the session is given up either way.
        sendNumbers(writeDescriptor, deadline, uint32_t{0});
        return nullptr;
    }
    status = greet(*session, deadline);
    return status == SESSION_SUCCESS ? std::move(session) : nullptr;
}

MsgHandle SessionRecv(const SessionServerHandle& session, Deadline deadline,
                      SessionStatus& status) {
    status = SESSION_BAD_HANDLE;
    if (!session) return nullptr;
    MsgHandle request = receiveRequest(*session, deadline, status);
    uint16_t type;
    if (request && !session->isIdentityKnown && MsgReadMsgType(request, type) == MSG_SUCCESS &&
        MsgTableGetAuthRequired(session->table, type)) {
        // A request that needs authentication can't serve as an answer to the challenge. Failing
        // here also keeps one authentication from starting inside another.
        if (session->isAuthenticating) {
            status = SESSION_PROCESS_AUTH_FAILED;
            return nullptr;
        }
        // Authentication may exchange further messages, but the reply needs this request's header.
        const MsgHeader header = session->header;
        session->isAuthenticating = true;
        status = authenticate(session, deadline);
        session->isAuthenticating = false;
        session->header = header;
    }
    // If authentication failed, the request is destroyed here and the daemon never sees it.
    return status == SESSION_SUCCESS ? std::move(request) : nullptr;
}

SessionStatus SessionServerSend(const SessionServerHandle& session, const MsgHandle& reply,
                                Deadline deadline) {
    if (!session) return SESSION_BAD_HANDLE;
    const std::span<char> bytes = MsgGetData(reply);
    if (bytes.empty()) return SESSION_INVALID_MSG;
    // The message begins with room for the header, which copyHeader2Buf fills in place, so header
    // and payload go out as one run of bytes.
    const auto payload = bytes.subspan(MSG_HEADER_ROOM);
    // Starting from the request's header echoes its process id and sequence number, which the
    // client compares from version 4 on.
    MsgHeader header = session->header;
    header.payloadLength = static_cast<uint32_t>(payload.size());
    sign(*session, header, {payload.data(), payload.size()});
    return send_wrap(session->writeDescriptor, copyHeader2Buf(header, session->version, bytes),
                     deadline);
}

SessionStatus SessionProcessIdentity(const SessionServerHandle& session, uid_t& user,
                                     gid_t& group) {
    if (!session) return SESSION_BAD_HANDLE;
    if (!session->isIdentityKnown) return SESSION_IDENTITY_UNKNOWN;
    user = session->user;
    group = session->group;
    return SESSION_SUCCESS;
}

SessionStatus SessionProcessPid(const SessionServerHandle& session, pid_t& process) {
    if (!session) return SESSION_BAD_HANDLE;
    if (session->version < 4) return SESSION_PID_NOSUPP;
    ucred peer{};
    socklen_t length = sizeof peer;
    // The process id in a request header is whatever the client wrote there; this one is recorded
    // by the kernel.
    if (getsockopt(session->readDescriptor, SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0)
        return SESSION_PROCESS_AUTH_FAILED;
    process = peer.pid;
    return SESSION_SUCCESS;
}

// The stored ids stay in the session, but SessionProcessIdentity no longer hands them out.
void SessionClearIdentity(const SessionServerHandle& session) {
    if (session) session->isIdentityKnown = false;
}
