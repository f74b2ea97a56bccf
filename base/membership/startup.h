#pragma once

namespace zorv {

// Lets the Kerberos layer ask whether a user is in a group.
void startMembership();

}  // namespace zorv
