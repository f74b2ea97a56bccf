// To be called once, when a program starts.
#pragma once

namespace zorv {

// From then on the Kerberos library gets its controllers from us, directory bindings connect where
// a controller answered last, and the clock is set by the domain.
void startLocating();

}  // namespace zorv
