// The agent daemon's word on how a user's logins are audited, asked through its own library.
#pragma once

#include <string>

#include "nss/audit_context.h"

// Audit levels, and -1 where none is set; `use_sysrights` when the daemon can't be asked.
int VSXGetAuditLevelFromQuorad(const AuditContext& context, const std::string& user);

// Gives the library back. Only while nobody asks.
void unloadQuernLibrary();
