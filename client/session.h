// Sessions of the local RPC protocol: a connection to a daemon's UNIX-domain socket that carries
// one request and its reply after the other. Safe in other people's processes: no signal, random
// state or descriptor of theirs is touched.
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

// For messages; null for a status without a text.
const char* SessionErr2Str(int status);

// Whether messages are signed, which only protocol version 5 can. The two sides agree on it.
enum Skein2MsgSignSetting : uint16_t {
    SKEIN2_MSG_SIGNING_DISABLED = 0,
    SKEIN2_MSG_SIGNING_ALLOWED = 1,
    SKEIN2_MSG_SIGNING_REQUIRED = 2,
};

// "required" and "allowed" in any case; every other text is disabled.
Skein2MsgSignSetting SignStringToSignSetting(std::string_view text);

// `deadline`, or the end of the configured `timeout` when that comes first. A time-out of 0 sets no
// limit of its own.
inline Deadline withinTimeout(Deadline deadline, std::chrono::seconds timeout) {
    return timeout.count() == 0 ? deadline : deadline.within(timeout);
}

struct SessionClientData;
struct SessionClientClose {
    void operator()(SessionClientData* session) const;
};
// One thread at a time.
using SessionClientHandle = std::unique_ptr<SessionClientData, SessionClientClose>;

// Connects and agrees with the daemon on the protocol; null, with the status, when that fails.
// A daemon that is too busy to accept is waited for: SESSION_CONNECT_TIMEOUT when it stays so.
// Versions are 2 to 5; any other one is 5.
SessionClientHandle SessionConnect(std::string_view path, MsgDefinitionHandle table,
                                   Deadline deadline, Skein2MsgSignSetting signSetting,
                                   SessionStatus& status, uint32_t version = 5);

// Sends a complete request and returns the reply; null, with the status, when there is none. That
// is a success for a request that has no reply. Once something was sent, any failure closes the
// session, since a late reply would be taken for the next one's: later requests get
// SESSION_SOCKET_CLOSED.
MsgHandle SessionSend(const SessionClientHandle& session, const MsgHandle& request,
                      Deadline deadline, SessionStatus& status);

// SESSION_SUCCESS while the daemon is there, SESSION_SOCKET_CLOSED when it is gone.
SessionStatus SessionIsConnected(const SessionClientHandle& session);
