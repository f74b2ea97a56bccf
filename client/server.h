// The daemons' side of the local RPC protocol.
#pragma once

#include <sys/types.h>

#include <memory>

#include "client/session.h"

struct SessionServerData;
struct SessionServerClose {
    void operator()(SessionServerData* session) const;
};
// A daemon's session with one client. Only one thread may use it at a time. Closing the session
// leaves the descriptors open: they belong to the daemon.
using SessionServerHandle = std::unique_ptr<SessionServerData, SessionServerClose>;

// Performs the handshake with a client that has just connected. Returns null and sets `status` when
// the handshake fails or the client is refused; a refused client is told so.
SessionServerHandle SessionAccept(int readDescriptor, int writeDescriptor, Deadline deadline,
                                  MsgDefinitionHandle table, Skein2MsgSignSetting signSetting,
                                  SessionStatus& status);

// Returns the client's next request, or null with `status` set. SESSION_WILL_RETRY means that a
// badly signed request was refused and the session is still usable; after any other failure the
// daemon must close the connection. Before a request of an AUTH_REQ type is returned, the peer is
// authenticated.
MsgHandle SessionRecv(const SessionServerHandle& session, Deadline deadline, SessionStatus& status);

// Sends `reply` as the answer to the request that was received last.
SessionStatus SessionServerSend(const SessionServerHandle& session, const MsgHandle& reply,
                                Deadline deadline);

// Gives the peer's uid and gid. Returns SESSION_IDENTITY_UNKNOWN until a request of an AUTH_REQ
// type has been received.
SessionStatus SessionProcessIdentity(const SessionServerHandle& session, uid_t& user, gid_t& group);
// Gives the peer's process id from the socket's credentials. Returns SESSION_PID_NOSUPP for
// versions 2 and 3.
SessionStatus SessionProcessPid(const SessionServerHandle& session, pid_t& process);
// Forgets the peer's identity, so that the next AUTH_REQ request authenticates it again.
void SessionClearIdentity(const SessionServerHandle& session);
