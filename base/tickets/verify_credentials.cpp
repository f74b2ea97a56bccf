#include "base/tickets/verify_credentials.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/logon.h"
#include "base/system/host_names.h"
#include "base/tickets/host_key_change.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

KerberosCreds getHostTicket(KerberosContext& context, krb5_ccache cache) {
    const std::string host = joinedHostName();
    const KerberosPrincipal service =
        parsePrincipal(context, "host/" + host, upper(loadSetting("domain")));
    try {
        return getServiceTicket(context, cache, service);
    } catch (const KerberosException& e) {
        if (e.rc() == KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN)
            LOG(logger, WARN,
                "Can't find service host/%s.  Run kestrin --diag to check for multiple computer "
                "accounts with the same SPN. Check that the local computer's Active Directory "
                "object's servicePrincipalName value has not been deleted.  Check for replication "
                "errors.",
                host.c_str());
        throw KerberosException(KerbMessage(e.rc(), "while getting service credentials"), e.rc());
    }
}

}  // namespace

KerberosTicket verifyCredentials(KerberosContext& context, const krb5_creds& tgt,
                                 const std::string& principal) {
    if (!msPamPrivEscalationFeatureEnabled() &&
        !Props().getBool(PN::KRB5_VERIFY_CREDENTIALS, true)) {
        LOG(logger, DEBUG, "Ignore the verification of user's credentials.");
        return KerberosTicket(context);
    }
    MemoryCCache cache(context, parsePrincipal(context, principal));
    cache.store(tgt);
    // Decrypting the ticket isn't enough, since a false KDC can hand out one that it has overheard.
    // The AP-REQ also proves that the KDC knew the ticket's session key.
    const KerberosData request = makeApRequest(context, *getHostTicket(context, cache));
    return decryptWithHostKeys(
        [&] { return readOwnApRequest(context, textOf(*request), openKeytab(context)); });
}

}  // namespace zorv
