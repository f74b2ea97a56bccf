// Ties the layers of the library together for the life of an agent.
#pragma once

namespace zorv {

// Lets each layer fill the slots of those below it and register its helpers. Opens no connection.
void startLayers();

// Makes the layers close and forget what they hold for the agent.
void stopLayers();

}  // namespace zorv
