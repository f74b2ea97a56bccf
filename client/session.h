// The client's side of the local RPC protocol. A session is a connection to a daemon's UNIX-domain
// socket that carries one request and its reply at a time. The code can run inside any host
// process: it touches no signal handlers, random state or descriptors of that process.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "client/message.h"
#include "safe/deadline.h"

enum SessionStatus : int {
    SESSION_SUCCESS = 0,
    SESSION_GENERIC_ERROR = 400,
    SESSION_PATH_DOES_NOT_EXIST = 401,
    SESSION_CANNOT_OPEN_SOCKET = 402,
    SESSION_WRONG_PROTOCOL = 403,
    SESSION_MSG_VERS_MISMATCH = 404,
    SESSION_SOCKET_CLOSED = 405,
    SESSION_SOCKET_ERROR = 406,
    SESSION_INVALID_MSG = 407,
    SESSION_OUT_OF_MEMORY = 408,
    SESSION_TIMEOUT = 409,
    SESSION_PROCESS_AUTH_FAILED = 410,
    SESSION_IDENTITY_UNKNOWN = 411,
    SESSION_BAD_HANDLE = 412,
    SESSION_BAD_TIMEOUT = 413,
    SESSION_BAD_MAGIC = 414,
    SESSION_NO_SPACE_ON_TMP = 415,
    SESSION_CANNOT_OPEN_FILE = 416,
    SESSION_FILE_ERROR = 417,
    SESSION_BAD_MSG_LEN = 418,
    SESSION_CONNECT_TIMEOUT = 419,
    SESSION_BAD_HEADER = 420,
    SESSION_BAD_HEADER_LEN = 421,
    SESSION_PID_MISMATCH = 422,
    SESSION_SEQUENCE_NUM_MISMATCH = 423,
    SESSION_MODULE_NOT_IMPLEMENTED = 424,
    SESSION_ACCESS_DENIED = 425,
    SESSION_SIGNING_DISABLED = 426,
    SESSION_INVALID_PARAM = 427,
    SESSION_WILL_RETRY = 428,
    SESSION_PID_NOSUPP = 429,
};

// Returns the text of a SessionStatus, or null for a status that has none.
const char* SessionErr2Str(int status);

// One side's setting for message signing, which only protocol version 5 supports. Messages are
// signed when neither side has disabled it.
enum Skein2MsgSignSetting : uint16_t {
    SKEIN2_MSG_SIGNING_DISABLED = 0,
    SKEIN2_MSG_SIGNING_ALLOWED = 1,
    SKEIN2_MSG_SIGNING_REQUIRED = 2,
};

// Converts a value of "skein2.message.signing": "required" or "allowed", in any case. Any other
// text means disabled.
Skein2MsgSignSetting SignStringToSignSetting(std::string_view text);

// Returns the earlier of `deadline` and `timeout` from now. A `timeout` of 0 means no limit.
inline Deadline withinTimeout(Deadline deadline, std::chrono::seconds timeout) {
    return timeout.count() == 0 ? deadline : deadline.within(timeout);
}

struct SessionClientData;
struct SessionClientClose {
    void operator()(SessionClientData* session) const;
};
// A client's session. Only one thread may use it at a time.
using SessionClientHandle = std::unique_ptr<SessionClientData, SessionClientClose>;

// Connects to the socket at `path` and performs the handshake. Returns null and sets `status` on
// failure. While the daemon's backlog is full it waits, and fails with SESSION_CONNECT_TIMEOUT at
// the deadline. A `version` other than 2, 3 or 4 means version 5.
SessionClientHandle SessionConnect(std::string_view path, MsgDefinitionHandle table,
                                   Deadline deadline, Skein2MsgSignSetting signSetting,
                                   SessionStatus& status, uint32_t version = 5);

// Sends the completed `request` and returns the reply. Returns null and sets `status` on failure,
// and also returns null, with SESSION_SUCCESS, for a DO_ASYNC request. A failure after sending has
// begun closes the session, because a late reply would be mistaken for the next request's. Later
// requests then fail with SESSION_SOCKET_CLOSED.
MsgHandle SessionSend(const SessionClientHandle& session, const MsgHandle& request,
                      Deadline deadline, SessionStatus& status);

// Returns SESSION_SUCCESS while the connection is open, and SESSION_SOCKET_CLOSED once either side
// has closed it.
SessionStatus SessionIsConnected(const SessionClientHandle& session);
