// Questions to the audit daemon about users. They return 0 with the reply, a SessionStatus, or -1
// when the question could not be written.
#pragma once

#include <string_view>

#include "nss/audit_context.h"
#include "nss/user_profile.h"

int nSSQuerySxdByName(const AuditContext& context, std::string_view name, bool isLocalOnly,
                      MsgHandle& reply);
int nSSQuerySxdByUid(const AuditContext& context, uid_t uid, bool isLocalOnly, MsgHandle& reply);

// The same for older daemons, which don't tell local users apart.
int nSSQueryDaemonByName(const AuditContext& context, std::string_view name, MsgHandle& reply);
int nSSQueryDaemonByUid(const AuditContext& context, uid_t uid, MsgHandle& reply);

// Reads a reply; there is no user in it when the daemon knows none. False when the reply isn't
// whole.
bool readReply(const MsgHandle& reply, std::optional<UserProfile>& user);

// Whether the daemon answers at all.
bool PingSxd(AuditContext& context);
