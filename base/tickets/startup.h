#pragma once

namespace zorv {

// Start-up of this library: makes the cleanup of credential caches also forget the kept keys of the
// users whose caches it removes.
void startTickets();

}  // namespace zorv
