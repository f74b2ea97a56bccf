// The start-up of this folder, which the agent's constructor calls.
#pragma once

namespace zorv {

// Fills the slots through which lower layers ask whether there is an agent, what kind of trust
// leads to a domain, and how a user's name is split.
void startDomains();

}  // namespace zorv
