// Getting tickets for this computer's account with the keys in the host's keytab.
#pragma once

#include <krb5.h>

#include <chrono>
#include <ctime>
#include <string>

#include "base/kerberos/context.h"
#include "base/kerberos/handles.h"

namespace zorv {

// Returns the name of the computer's credential cache, which the host's programs share: "FILE:" and
// `quorad.krb5.ccache.file`, by default "/etc/krb5.ccache".
std::string getMachineCCacheName();

struct MachineCredentials {
    KerberosCreds creds;
    // The time at which to get new credentials, which is halfway through the ticket's life.
    time_t refreshTime;
};
// Gets an initial ticket for `service`, or a TGT when `service` is empty. The configured enctypes
// are tried in turn; the enctype that works is saved in the setting "preferred.enctype" and tried
// first next time. Throws IOException when the keytab's name is invalid, BaseException
// NETWORK_ERROR when no KDC is found, and KerberosException for other failures.
MachineCredentials getMachineCreds(krb5_context context, krb5_principal client,
                                   std::chrono::seconds lifetime, const std::string& service = {});

// Gets a TGT and replaces the content of the cache by it. Returns the refresh time. Throws like
// `getMachineCreds` and `storeUserCredentials`.
time_t getMachineCredsToCCache(krb5_context context, const std::string& cacheName,
                               krb5_principal client, std::chrono::seconds lifetime);

// A callback for `KerberosContext::setGicCallback` that gets the computer's TGT for one day. Throws
// like `getMachineCreds`.
krb5_error_code gic_with_keytab_callback(KerberosContext& context, KerberosCreds& creds,
                                         krb5_principal client);

}  // namespace zorv
