#include "base/agent/credential_cache.h"

#include "base/directory/machine_ticket.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/kerberos/ccache.h"

namespace zorv {

void setCredentialCache(const std::string& ccacheName) {
    const KerberosContext context = cloneAgentContext();
    KerberosCCacheHolder cache(context);
    checkKerberos(ccacheName.empty() ? krb5_cc_default(context, cache.out())
                                     : krb5_cc_resolve(context, ccacheName.c_str(), cache.out()),
                  "Failed to resolve ccache " + ccacheName);
    KerberosPrincipal owner(context);
    checkKerberos(krb5_cc_get_principal(context, cache, owner.out()),
                  "Failed to get principal from cache");
    if (!validTgt(context, cache))
        throw KerberosException(ccacheName + " does not contain a valid TGT");
    const std::string principal = unparsePrincipal(context, owner);
    updateJoinedDomain([&](JoinedDomain& joined) {
        joined.ccacheName = ccacheName;
        joined.principal = principal;
    });
    adoptInitCreds();
}

}  // namespace zorv
