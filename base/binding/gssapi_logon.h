// Logging on to a directory server with the SASL mechanism "GSSAPI" (RFC 4752).
#pragma once

#include <krb5.h>

#include <chrono>
#include <cstdint>
#include <string>

#include "base/ldap/ldap_connection.h"
#include "base/ldap/security_layer.h"

namespace zorv {

// As the owner of `cache`, which must hold the ticket for `service`. From then on all messages of
// the connection are protected as `security` wants it, or the logon fails. Each answer may take
// `timeout`. Throws LDAPException with the server's code, and KerberosException.
void logonWithGssapi(LdapConnection& connection, krb5_ccache cache, const std::string& service,
                     SecurityLayer security, std::chrono::nanoseconds timeout);

// Which of the offered layers will do, best first; 0 for none. RFC 4752 counts them as 1 (no
// protection), 2 (signed) and 4 (sealed), and an offer is a sum.
uint8_t chooseLayer(SecurityLayer security, uint8_t offered);

}  // namespace zorv
