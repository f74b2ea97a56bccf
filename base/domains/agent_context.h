// The Kerberos context of the agent. Every operation works on a copy of its own.
#pragma once

#include <ctime>

#include "base/kerberos/context.h"

namespace zorv {

// A copy of the agent's context, or a new context when this process has no agent. Once the agent
// was started, its default realm is the joined domain and it gets missing TGTs with the host's
// keytab. Throws KerberosException.
KerberosContext cloneAgentContext();

// Makes `context` the one that is copied from now on.
void setAgentContext(KerberosContext context);

// The time of day as Kerberos sees it, in seconds since 1970. Throws KerberosException.
time_t getTOD();

}  // namespace zorv
