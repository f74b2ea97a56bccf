// What the audit configuration says about a user.
#pragma once

#include <string>

#include "nss/audit_context.h"

// How the user's logins are audited. What comes first counts: the list of skipped users, the list
// of overrides, the level for all others. Users whom the agent ignores but whose level it should
// decide get the one for conflicts.
AuditLevel VSXGetOverrideAuditLevelForUser(const AuditContext& context, const std::string& user);

// Users whose entries come from /etc/passwd, without a question to the audit daemon.
bool VSXIsNonBlockingUser(const AuditContext& context, const std::string& user);
bool VSXIsNonBlockingUID(const AuditContext& context, uid_t uid);

// Whether the user may log in although logins can't be audited.
bool VSXIsAlwaysPermittedLogin(const AuditContext& context, const std::string& user);
