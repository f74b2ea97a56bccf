// The Kerberos context of the agent. Every operation works on a copy of its own.
#pragma once

#include <ctime>

#include "base/kerberos/context.h"

namespace zorv {

// Returns a copy of the agent's context, or a new context when this process has no agent. After the
// agent's start the default realm is the joined domain, and a daemon's context gets missing TGTs
// with the host's keytab. Throws KerberosException.
KerberosContext cloneAgentContext();

// Makes `context` the agent's context, which `cloneAgentContext` copies from now on.
void setAgentContext(KerberosContext context);

// The time of day as Kerberos sees it, in seconds since 1970. Throws KerberosException.
time_t getTOD();

}  // namespace zorv
