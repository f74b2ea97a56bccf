// Connects the Active Directory binding to controller location.
#pragma once

namespace zorv {

// Call this once when a program starts. From then on, global catalogs that DNS doesn't list are
// looked up in the forest's configuration partition.
void startBinding();

}  // namespace zorv
