// Connects the Active Directory binding to controller location.
#pragma once

namespace zorv {

// Call this once when a program starts, before it has threads. From then on, global catalogs that
// DNS doesn't list are looked up in the forest's configuration partition. A krb5.conf that is
// malformed now is not used until the program starts anew.
void startBinding();

}  // namespace zorv
