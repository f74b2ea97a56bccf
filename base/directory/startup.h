// The start-up of this folder, which the agent's constructor calls.
#pragma once

namespace zorv {

// Registers the helpers of markers and of the category "user", and fills the Kerberos layer's slots
// for the functional levels of domains. Opens no file and no connection.
void startDirectory();

}  // namespace zorv
