// To be called once, when a program starts.
#pragma once

namespace zorv {

// Registers the helpers of local-account profiles. From then on the authorization store learns
// local groups from this folder, and each of its loads is followed by a reload of the local
// accounts and of the always-permitted logins.
void startAccounts();

}  // namespace zorv
