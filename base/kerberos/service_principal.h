// The Kerberos names of services.
#pragma once

#include <krb5.h>

#include <string>

#include "base/kerberos/handles.h"

namespace zorv {

// Returns the principal "service/host"; an empty `service` means "host". When `host` is empty,
// "localhost" or this host's name, the name under which the computer joined its domain is used.
// Throws KerberosException.
KerberosPrincipal servicePrincipal(krb5_context context, const std::string& service,
                                   const std::string& host);

}  // namespace zorv
