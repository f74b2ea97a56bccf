// The daemons' side of the local RPC protocol.
#pragma once

#include <sys/types.h>

#include <memory>

#include "client/session.h"

struct SessionServerData;
struct SessionServerClose {
    void operator()(SessionServerData* session) const;
};
// One thread at a time. The descriptors belong to the daemon and stay open.
using SessionServerHandle = std::unique_ptr<SessionServerData, SessionServerClose>;

// Answers the handshake of a client that has connected; null, with the status, when it was refused.
// Where only the signing settings don't fit, the client is told and goes by itself.
SessionServerHandle SessionAccept(int readDescriptor, int writeDescriptor, Deadline deadline,
                                  MsgDefinitionHandle table, Skein2MsgSignSetting signSetting,
                                  SessionStatus& status);

// The next request, or null with the status. SESSION_WILL_RETRY: the request was refused and the
// client knows; after any other failure the daemon closes the connection. A request that demands it
// is only returned once the peer's identity is known.
MsgHandle SessionRecv(const SessionServerHandle& session, Deadline deadline, SessionStatus& status);

// Answers the request that was received last.
SessionStatus SessionServerSend(const SessionServerHandle& session, const MsgHandle& reply,
                                Deadline deadline);

// SESSION_IDENTITY_UNKNOWN until a request demanded it.
SessionStatus SessionProcessIdentity(const SessionServerHandle& session, uid_t& user, gid_t& group);
// The process at the other end, as the kernel knows it. SESSION_PID_NOSUPP for versions 2 and 3.
SessionStatus SessionProcessPid(const SessionServerHandle& session, pid_t& process);
void SessionClearIdentity(const SessionServerHandle& session);
