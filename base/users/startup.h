// To be called once, when a program starts.
#pragma once

namespace zorv {

// Registers the object helpers and attribute lists of users, computers and groups, and fills the
// slots through which the Kerberos layer finds users.
void startUsers();

}  // namespace zorv
