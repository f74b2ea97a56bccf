// Protects what goes between the LDAP library and a directory server.
#pragma once

#include <ldap.h>

#include <memory>

#include "base/binding/gss_session.h"
#include "base/ldap/ldap_connection.h"

namespace zorv {

// No server sends larger packets (RFC 4752).
inline constexpr size_t LARGEST_PACKET = 0xFFFFFF;

// From now on each side sends packets: four bytes with the length, then what the session makes of
// the text. `serverPacket` is the largest one that the server takes. Throws KerberosException.
void protectStream(LdapConnection& connection, std::unique_ptr<GssSession> session,
                   Protection protection, size_t serverPacket);

}  // namespace zorv
