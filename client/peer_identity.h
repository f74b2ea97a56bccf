// Authenticates a peer that is connected through pipes, for which the kernel gives no credentials.
#pragma once

#include "client/server.h"

// Asks the peer for its uid and gid, and has it prove them by sending back random secrets from two
// files that only this user and this group can read. Stores the ids in `user` and `group`. Returns
// SESSION_PROCESS_AUTH_FAILED when the proof fails, and SESSION_NO_SPACE_ON_TMP when the disk is
// full.
SessionStatus ServerProcessAuthWithSecFile(const SessionServerHandle& session,
                                           MsgDefinitionHandle table, Deadline deadline,
                                           uid_t& user, gid_t& group);
