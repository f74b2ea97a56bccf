// To be called once, when a program starts.
#pragma once

namespace zorv {

// Fills the slots through which users and groups pass this folder's checks when they are prepared.
void startAccess();

}  // namespace zorv
