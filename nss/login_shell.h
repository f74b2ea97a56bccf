// Chooses a user's login shell: the user's own, an audit shell that records the session, or a shell
// that refuses the login.
#pragma once

#include "nss/audit_context.h"
#include "nss/user_profile.h"

// Whether this look-up found the audit daemon available.
enum class Sxd { present, absent };

struct LoginShell {
    std::string path;
    // Whether `path` is an audit shell, which works only while the audit daemon runs.
    bool isAudited = false;
};

// Returns the shell to give `user`. `level` is an AuditLevel, or -1 when the agent daemon has none
// set for the user.
LoginShell replaceUserShell(const AuditContext& context, const UserProfile& user, int level,
                            Sxd sxd);
