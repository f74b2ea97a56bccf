// To be called once, when a program starts.
#pragma once

namespace zorv {

// From then on searches for global catalogs also look into the configuration of the forest.
void startBinding();

}  // namespace zorv
