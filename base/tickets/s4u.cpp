#include "base/tickets/s4u.h"

#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/for_user.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/user_names.h"
#include "base/tickets/host_key_change.h"

namespace zorv {

static LogCategory logger("base.adagent.user");

KerberosCreds getS4Ucred(krb5_context context, ADObject user, const std::string& ccacheName) {
    KerberosCreds creds = getTicketForUser(context, resolveCCache(context, ccacheName),
                                           parsePrincipal(context, getKerberosName({}, user)),
                                           snameToPrincipal(context));
    LOG(logger, DEBUG, "Returning s4u2self credentials");
    return creds;
}

KerberosTicket getS4U2Self(krb5_context context, const ADObject& user) {
    const KerberosCreds creds = getS4Ucred(context, user, requireJoinedDomain()->ccacheName);
    KerberosTicket ticket(context);
    checkKerberos(krb5_decode_ticket(&creds->ticket, ticket.out()), "s4u: decoding ticket");
    decryptWithHostKeys([&] {
        checkKerberos(krb5_server_decrypt_ticket_keytab(context, openKeytab(context), ticket),
                      "read s4u self ticket");
    });
    LOG(logger, DEBUG, "Returning s4u2self ticket");
    return ticket;
}

KerberosCreds getS4U2Proxy(krb5_context context, const ADObject& user,
                           const std::string& targetService) {
    const std::string ccacheName = requireJoinedDomain()->ccacheName;
    const KerberosPrincipal target = parsePrincipal(context, targetService);
    const KerberosCreds evidence = getS4Ucred(context, user, ccacheName);
    KerberosCreds creds = getDelegatedTicket(context, resolveCCache(context, ccacheName), *evidence,
                                             snameToPrincipal(context), target);
    LOG(logger, DEBUG, "Returning s4u2proxy credentials");
    return creds;
}

}  // namespace zorv
