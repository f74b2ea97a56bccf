#pragma once

namespace zorv {

// Registers the automatic schema.
void startAutoZone();

}  // namespace zorv
