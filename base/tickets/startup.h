#pragma once

namespace zorv {

// Lets the cleanup of credential caches forget the keys of the users whose caches it removes.
void startTickets();

}  // namespace zorv
