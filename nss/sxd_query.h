// Queries to the audit daemon (sxd) for passwd entries, over `context.session`. The queries return
// 0 and set `reply`, or return a SessionStatus, or -1 when the request could not be built.
#pragma once

#include <string_view>

#include "nss/audit_context.h"
#include "nss/user_profile.h"

int nSSQuerySxdByName(const AuditContext& context, std::string_view name, bool isLocalOnly,
                      MsgHandle& reply);
int nSSQuerySxdByUid(const AuditContext& context, uid_t uid, bool isLocalOnly, MsgHandle& reply);

// The same queries in the form for older daemons, which has no `isLocalOnly`.
int nSSQueryDaemonByName(const AuditContext& context, std::string_view name, MsgHandle& reply);
int nSSQueryDaemonByUid(const AuditContext& context, uid_t uid, MsgHandle& reply);

// Parses the reply to one of the queries into `user`, which is left empty when the daemon knows no
// such user. Returns false when the reply is malformed.
bool readReply(const MsgHandle& reply, std::optional<UserProfile>& user);

// Opens a session and returns whether the daemon answers a ping.
bool PingSxd(AuditContext& context);
