#include "base/kerberos/for_user.h"

#include "base/kerberos/kdc_servers.h"

// The library exports this function, but none of its installed headers declares it.
extern "C" krb5_error_code krb5_get_credentials_for_user(krb5_context, krb5_flags options,
                                                         krb5_ccache, krb5_creds* request,
                                                         krb5_data* certificate, krb5_creds** out);

namespace zorv {

static constexpr krb5_flags OPTIONS = KRB5_GC_NO_STORE | KRB5_GC_FORWARDABLE;

KerberosCreds getTicketForUser(krb5_context context, krb5_ccache cache, krb5_principal user,
                               krb5_principal self) {
    krb5_creds request{};
    request.client = user;
    request.server = self;
    krb5_creds* creds = nullptr;
    if (const auto code = withKdcFailover([&] {
            return krb5_get_credentials_for_user(context, OPTIONS, cache, &request, nullptr,
                                                 &creds);
        }))
        throw KerberosException(KerbMessage(code, "while getting s4u self credentials"), code);
    return takeCreds(context, creds);
}

KerberosCreds getDelegatedTicket(krb5_context context, krb5_ccache cache,
                                 const krb5_creds& evidence, krb5_principal self,
                                 krb5_principal target) {
    krb5_creds request{};
    request.client = self;
    request.server = target;
    request.second_ticket = evidence.ticket;
    krb5_creds* creds = nullptr;
    if (const auto code = withKdcFailover([&] {
            return krb5_get_credentials(context, OPTIONS | KRB5_GC_CONSTRAINED_DELEGATION, cache,
                                        &request, &creds);
        }))
        throw KerberosException(KerbMessage(code, "while getting s4u proxy credentials"), code);
    return takeCreds(context, creds);
}

}  // namespace zorv
