#pragma once

namespace zorv {

// Registers the helpers and attribute lists of the NIS maps, and fills the slot of `schemas`.
void startNameService();

}  // namespace zorv
