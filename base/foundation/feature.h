// Features that the configuration switches on.
#pragma once

namespace zorv {

// Whether `microsoft.pam.privilege.escalation.enabled` is set. It turns on Microsoft's privileged
// access management: time-limited group memberships, which only the user's ticket shows.
bool msPamPrivEscalationFeatureEnabled();

}  // namespace zorv
