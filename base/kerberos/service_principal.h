// The Kerberos names of services.
#pragma once

#include <krb5.h>

#include <string>

#include "base/kerberos/handles.h"

namespace zorv {

// The principal of a service ("host" when empty) on a host. No host, "localhost" and this host's
// own name stand for the name under which this computer joined its domain. Throws
// KerberosException.
KerberosPrincipal servicePrincipal(krb5_context context, const std::string& service,
                                   const std::string& host);

}  // namespace zorv
