// Decisions about a user that the audit configuration makes.
#pragma once

#include <string>

#include "nss/audit_context.h"

// Returns the configured audit level of `user`: `no_audit` for a user in "sxsh.user.skiplist", else
// the level of the user's entry in the override list, else "nss.alt.zone.auditlevel". If that gives
// `use_sysrights` and the user is in "user.ignore", the result is "nss.user.conflict.auditlevel".
AuditLevel VSXGetOverrideAuditLevelForUser(const AuditContext& context, const std::string& user);

// These return whether the user is in "user.ignore", or the uid in "uid.ignore". Such a
// "non-blocking" user is read from /etc/passwd without asking the audit daemon.
bool VSXIsNonBlockingUser(const AuditContext& context, const std::string& user);
bool VSXIsNonBlockingUID(const AuditContext& context, uid_t uid);

// Returns whether the file of "xr.apu.file.path" lets `user` log in while the audit daemon is away.
// The file is read on every call.
bool VSXIsAlwaysPermittedLogin(const AuditContext& context, const std::string& user);
