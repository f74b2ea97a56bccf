// To be called once, when a program starts.
#pragma once

namespace zorv {

// Gives the cache the helpers and attribute lists of users, computers and groups, and lets the
// Kerberos layer find users.
void startUsers();

}  // namespace zorv
