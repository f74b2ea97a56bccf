// What the agent daemon is doing.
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

// Throws when this host has no SID, as before it joins a domain.
QuoradStatus GetQuoradStatus(zorv::LocalRpcSession& session);

// For people to read.
const char* QuoradStatusToString(QuoradStatus status);
