// The tickets of a command-line agent, which are those of its user.
#pragma once

#include <string>

namespace zorv {

// Makes the agent act as the owner of the cache. Throws KerberosException when the cache can't be
// read or holds no valid TGT.
void setCredentialCache(const std::string& ccacheName);

}  // namespace zorv
