// To be called once, when the agent is created.
#pragma once

namespace zorv {

// Registers the helpers of markers and of the category "user", and tells the Kerberos layer the
// functional levels of domains. Opens no file and no connection.
void startDirectory();

}  // namespace zorv
