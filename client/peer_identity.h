// Finding out who is at the other end of a pipe, where the kernel doesn't tell.
#pragma once

#include "client/server.h"

// Lets the peer claim a user and a group, and read back secrets from files that only these can
// read. SESSION_PROCESS_AUTH_FAILED when it can't, SESSION_NO_SPACE_ON_TMP when the files don't
// fit.
SessionStatus ServerProcessAuthWithSecFile(const SessionServerHandle& session,
                                           MsgDefinitionHandle table, Deadline deadline,
                                           uid_t& user, gid_t& group);
