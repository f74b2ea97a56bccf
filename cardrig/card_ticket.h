// Gets a TGT with a smart card. The Kerberos library's PKINIT plug-in speaks the protocol.
#pragma once

#include <string>

#include "base/kerberos/context.h"
#include "cardrig/identity.h"

namespace smartcard {

// The extended key usage that the KDC's certificate must have.
enum class KdcUsage { anyServer, kdc };

// Gets a TGT for `principal`, "account@REALM". The KDC's certificate must come from an authority in
// CA_DIRECTORY and name the realm, its domain or one of its controllers. Throws PkinitException.
zorv::KerberosCreds krb5_get_init_creds_pkinit(zorv::KerberosContext& context,
                                               const std::string& principal,
                                               const Identity& identity, KdcUsage kdcUsage);

}  // namespace smartcard
