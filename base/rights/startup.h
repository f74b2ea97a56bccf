// To be called once, when a program starts.
#pragma once

namespace zorv {

// Tells the object cache which attributes are read of the objects of an authorization store.
void startRights();

}  // namespace zorv
