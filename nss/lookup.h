// One passwd look-up: finding the user's entry, choosing the shell, and copying the result to the
// caller.
#pragma once

#include <nss.h>
#include <pwd.h>

#include <cstddef>

#include "nss/audit_context.h"
#include "nss/user_profile.h"

enum class QueryType { byName, byUid };

// A caller's parser for a passwd line. Its arguments are the line, the line's length with its
// terminator, the result, the buffer and the buffer's size. It returns 0, or 1 for a line it can't
// parse.
using ParseLine = int (*)(const char*, size_t, passwd*, char*, size_t);

struct NssLookupRequest {
    AuditContext* context = nullptr;
    const char* name = nullptr;
    uid_t uid = 0;
    bool isLocalOnly = false;  // passed on to the audit daemon

    // The entry is stored in `result`, with its strings in `buffer`. When `parse` is set, it is
    // given the entry as a passwd line and fills the two. With neither `result` nor `parse`, the
    // line is copied into `buffer`.
    char* buffer = nullptr;
    size_t bufferLength = 0;
    passwd* result = nullptr;
    ParseLine parse = nullptr;

    // Set when a passwd line was made: its length with the terminator.
    size_t returnedLength = 0;
    // Set by the look-up: an errno value, or 0 on success.
    int error = 0;
};

// Performs the look-up. NSS_STATUS_UNAVAIL means that the audit daemon or /etc/passwd could not be
// asked; NSS_STATUS_TRYAGAIN with ERANGE means that the buffer is too small.
nss_status _nss_velmorta_core_r(QueryType type, NssLookupRequest& request);

// Copies the entry of `user`, with `shell` in place of the user's own shell, into the request's
// result and buffer.
nss_status CopyUserDataToResult(NssLookupRequest& request, const UserProfile& user,
                                const std::string& shell);
