// To be called once, when a program starts.
#pragma once

namespace zorv {

// Registers the object helpers of local-account profiles, and fills the slots of base/rights: its
// queries then get local groups from this folder, and each of its loads is followed by a reload of
// the local accounts and of the always-permitted logins.
void startAccounts();

}  // namespace zorv
