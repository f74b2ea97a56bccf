// Tickets of this computer: its account in the joined domain, with the keys of the host's keytab.
#pragma once

#include <krb5.h>

#include <chrono>
#include <ctime>
#include <string>

#include "base/kerberos/context.h"
#include "base/kerberos/handles.h"

namespace zorv {

// The cache that the programs of this host share, "FILE:/etc/krb5.ccache" if not configured.
std::string getMachineCCacheName();

struct MachineCredentials {
    KerberosCreds creds;
    // When it is time for new ones: half of their life is over.
    time_t refreshTime;
};
// A ticket for the service, or a ticket-granting ticket when there is none. The enctype that worked
// is tried first the next time. Throws IOException when there can't be such a keytab, BaseException
// NETWORK_ERROR when there is no controller, else KerberosException.
MachineCredentials getMachineCreds(krb5_context context, krb5_principal client,
                                   std::chrono::seconds lifetime, const std::string& service = {});

// Leaves nothing but the new ticket-granting ticket in the cache, and returns when it is time for
// the next one. Throws as above, and what `storeUserCredentials` does.
time_t getMachineCredsToCCache(krb5_context context, const std::string& cacheName,
                               krb5_principal client, std::chrono::seconds lifetime);

// For `KerberosContext::setGicCallback`: gets a ticket-granting ticket for a day. Throws as above.
krb5_error_code gic_with_keytab_callback(KerberosContext& context, KerberosCreds& creds,
                                         krb5_principal client);

}  // namespace zorv
