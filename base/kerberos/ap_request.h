// The AP-REQ, with which a client shows its ticket to a service and proves that it has the ticket's
// session key.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/kerberos/handles.h"

namespace zorv {

// Returns an AP-REQ for `ticket`. Throws KerberosException.
KerberosData makeApRequest(krb5_context context, const krb5_creds& ticket);

// Returns the decrypted ticket of a request that this process has made itself. Any principal of the
// keytab may be the service, and no replay cache is asked. Throws KerberosException.
KerberosTicket readOwnApRequest(krb5_context context, std::string_view request, krb5_keytab keytab);

struct AcceptedApRequest {
    KerberosTicket ticket;
    // The AP-REP; empty unless the client asked for mutual authentication.
    std::string reply{};
};

// Verifies a client's AP-REQ for `service`. The host's replay cache refuses the same request a
// second time. Throws SystemException with the library's code when the request is refused, and
// KerberosException for other failures.
AcceptedApRequest acceptApRequest(krb5_context context, std::string_view request,
                                  krb5_const_principal service, krb5_keytab keytab);

}  // namespace zorv
