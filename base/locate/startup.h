// Connects controller location to the lower layers.
#pragma once

namespace zorv {

// Call this once when a program starts. From then on the Kerberos library finds its KDCs through
// us, LDAP bindings use the address at which a controller answered last, and `syncIfScheduled` sets
// the clock from the domain.
void startLocating();

}  // namespace zorv
