// Starts and stops the library's lower layers when an agent is created and destroyed.
#pragma once

namespace zorv {

// Calls each layer's start-up function, which fills the slots of lower layers and registers object
// helpers, attribute lists and schemas. Opens no connection.
void startLayers();

// Closes the bindings, the caches and the NETLOGON channel, and drops the layers' data about the
// domain.
void stopLayers();

}  // namespace zorv
