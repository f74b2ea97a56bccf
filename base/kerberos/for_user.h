// The two requests with which a service gets tickets in a user's name ([MS-SFU]). `cache` holds the
// service's TGT and gets neither ticket. Both functions throw KerberosException.
#pragma once

#include <krb5.h>

#include "base/kerberos/handles.h"

namespace zorv {

// S4U2Self: the user's ticket for `self`, which must be the principal that owns the cache.
KerberosCreds getTicketForUser(krb5_context context, krb5_ccache cache, krb5_principal user,
                               krb5_principal self);

// S4U2Proxy: a ticket for `target` for the client of `evidence`, which is a ticket for `self`.
KerberosCreds getDelegatedTicket(krb5_context context, krb5_ccache cache,
                                 const krb5_creds& evidence, krb5_principal self,
                                 krb5_principal target);

}  // namespace zorv
