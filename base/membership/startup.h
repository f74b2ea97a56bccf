#pragma once

namespace zorv {

// Fills the slot through which the Kerberos layer asks whether a user is in a group. Call it once,
// when the program starts.
void startMembership();

}  // namespace zorv
