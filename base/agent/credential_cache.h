// The Kerberos tickets of a command-line agent, which are the tickets of its user.
#pragma once

#include <string>

namespace zorv {

// Makes the agent log on with the credential cache `ccacheName`, as that cache's principal. An
// empty name means the default cache. Throws KerberosException when the cache can't be read or
// holds no valid TGT.
void setCredentialCache(const std::string& ccacheName);

}  // namespace zorv
