// The shell that a user gets: their own, the one that records the session, or none.
#pragma once

#include "nss/audit_context.h"
#include "nss/user_profile.h"

// Whether the audit daemon takes sessions, as far as this look-up could see.
enum class Sxd { present, absent };

struct LoginShell {
    std::string path;
    // It can't work without the audit daemon.
    bool isAudited = false;
};

// `level` is an AuditLevel, or -1 where none is set.
LoginShell replaceUserShell(const AuditContext& context, const UserProfile& user, int level,
                            Sxd sxd);
