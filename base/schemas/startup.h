// To be called once, when a program starts.
#pragma once

namespace zorv {

// From then on `createSchema` knows the zone formats of this folder.
void startSchemas();

}  // namespace zorv
