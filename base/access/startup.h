// To be called once, when a program starts.
#pragma once

namespace zorv {

// From then on users and groups pass the checks of this folder when they are prepared.
void startAccess();

}  // namespace zorv
