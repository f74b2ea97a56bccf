// The addresses that a ticket is bound to.
#pragma once

#include <krb5.h>

#include <string_view>

#include "base/kerberos/handles.h"

namespace zorv {

using KerberosAddresses = KerberosHandle<krb5_address**, krb5_free_addresses>;

// Returns this host's addresses, followed by the addresses in `extra`: a comma-separated list of
// host names, IPv4 addresses and "netbios:NAME". Throws KerberosException.
KerberosAddresses localAddressesWithExtra(krb5_context context, std::string_view extra);

}  // namespace zorv
