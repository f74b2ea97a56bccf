// Binding to a directory server with the SASL mechanism "GSSAPI" (RFC 4752).
#pragma once

#include <krb5.h>

#include <chrono>
#include <cstdint>
#include <string>

#include "base/ldap/ldap_connection.h"
#include "base/ldap/security_layer.h"

namespace zorv {

// Binds as the owner of `cache`, which must hold the ticket for `service`. From then on the
// connection is protected as `security` demands; the bind fails when the server can't do that.
// `timeout` limits the wait for each answer. Throws LDAPException with the server's code, or
// KerberosException.
void logonWithGssapi(LdapConnection& connection, krb5_ccache cache, const std::string& service,
                     SecurityLayer security, std::chrono::nanoseconds timeout);

// The best of the `offered` security layers that `security` accepts; 0 when there is none. The
// layers are the bits of RFC 4752: 1 (no protection), 2 (signed) and 4 (sealed).
uint8_t chooseLayer(SecurityLayer security, uint8_t offered);

}  // namespace zorv
