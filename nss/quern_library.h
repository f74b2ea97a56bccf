// Asks the agent daemon for a user's audit level, through libquern, which is loaded at run time.
#pragma once

#include <string>

#include "nss/audit_context.h"

// Returns the AuditLevel of `user`, or -1 when the daemon has none set. Returns `use_sysrights`
// when the library is missing or the daemon can't be asked.
int VSXGetAuditLevelFromQuorad(const AuditContext& context, const std::string& user);

// Unloads libquern. Must not be called while a look-up is running.
void unloadQuernLibrary();
