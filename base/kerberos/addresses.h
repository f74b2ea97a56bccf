// The addresses that a ticket is bound to.
#pragma once

#include <krb5.h>

#include <string_view>

#include "base/kerberos/handles.h"

namespace zorv {

using KerberosAddresses = KerberosHandle<krb5_address**, krb5_free_addresses>;

// The host's own, and those of a comma-separated list of names, addresses and "netbios:NAME".
// Throws KerberosException.
KerberosAddresses localAddressesWithExtra(krb5_context context, std::string_view extra);

}  // namespace zorv
