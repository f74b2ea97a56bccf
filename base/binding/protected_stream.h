// The SASL security layer, which signs or seals the traffic between the LDAP library and a server.
#pragma once

#include <ldap.h>

#include <memory>

#include "base/binding/gss_session.h"
#include "base/ldap/ldap_connection.h"

namespace zorv {

// No server sends larger packets (RFC 4752).
inline constexpr size_t LARGEST_PACKET = 0xFFFFFF;

// Adds the security layer to `connection`. From now on both sides send packets: a length of four
// bytes, then the data as `session` wraps it. `serverPacket` is the largest packet that the server
// takes. Throws KerberosException or LDAPException.
void protectStream(LdapConnection& connection, std::unique_ptr<GssSession> session,
                   Protection protection, size_t serverPacket);

}  // namespace zorv
