// Features that the configuration switches on.
#pragma once

namespace zorv {

// Microsoft's privileged access management: memberships for a limited time, which only the user's
// ticket tells.
bool msPamPrivEscalationFeatureEnabled();

}  // namespace zorv
