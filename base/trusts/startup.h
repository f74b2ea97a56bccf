// The start-up of this folder, which the agent's constructor calls.
#pragma once

namespace zorv {

// Fills the slot through which the locator asks a domain for its trusts.
void startTrusts();

}  // namespace zorv
