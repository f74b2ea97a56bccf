// To be called once, when a program starts.
#pragma once

namespace zorv {

// Registers the zone formats of this folder with `createSchema`, and their attribute lists.
void startSchemas();

}  // namespace zorv
