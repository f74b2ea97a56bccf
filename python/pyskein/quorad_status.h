// Finds out whether the agent daemon runs and is connected to the domain.
#pragma once

#include "partners/libskein.h"

enum QuoradStatus : int {
    QUORAD_CONNECTED = 0,
    QUORAD_DISCONNECTED = 1,
    QUORAD_NOT_LISTENING = 2,
    QUORAD_NOT_RUNNING = 3,
    QUORAD_ERROR = 4,
    QUORAD_COMPOBJ_DELETED = 5,
    QUORAD_COMPOBJ_DISABLED = 6,
    QUORAD_UNKNOWN = 7,
};

// Returns the daemon's status, which it tests by fetching this host's computer object through
// `session`. Throws when the setting "hostsid" is missing, as it is before the host has joined a
// domain.
QuoradStatus GetQuoradStatus(zorv::LocalRpcSession& session);

// Returns "connected", "disconnected", "starting", "down" or "<unavailable>".
const char* QuoradStatusToString(QuoradStatus status);
