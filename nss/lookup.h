// One look-up of a user: where the entry comes from, which shell it gets, and how it reaches the
// caller.
#pragma once

#include <nss.h>
#include <pwd.h>

#include <cstddef>

#include "nss/audit_context.h"
#include "nss/user_profile.h"

enum class QueryType { byName, byUid };

// Reads a line of a passwd file into `result`: (line, length with its terminator, result, buffer,
// size of the buffer). Returns 0, or 1 for a line that it doesn't understand.
using ParseLine = int (*)(const char*, size_t, passwd*, char*, size_t);

struct NssLookupRequest {
    AuditContext* context = nullptr;
    const char* name = nullptr;
    uid_t uid = 0;
    bool isLocalOnly = false;

    // Where the answer goes: into `result` with its texts in `buffer`. Callers that have no
    // `result`, or that parse by themselves, get a line as in a passwd file.
    char* buffer = nullptr;
    size_t bufferLength = 0;
    passwd* result = nullptr;
    ParseLine parse = nullptr;

    // For such callers: the line's length with its terminator.
    size_t returnedLength = 0;
    // An errno value, 0 on success.
    int error = 0;
};

nss_status _nss_velmorta_core_r(QueryType type, NssLookupRequest& request);

// Copies the entry, with this shell in place of the user's own, to where the request wants it.
nss_status CopyUserDataToResult(NssLookupRequest& request, const UserProfile& user,
                                const std::string& shell);
