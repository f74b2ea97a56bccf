// To be called once, when a program starts.
#pragma once

namespace zorv {

// Registers the helpers of zones, containers and extension objects, and their attribute lists.
void startZones();

}  // namespace zorv
