#include "base/kerberos/ap_request.h"

#include <mutex>

namespace zorv {

namespace {

KerberosAuthContext newAuthContext(krb5_context context) {
    KerberosAuthContext auth(context);
    checkKerberos(krb5_auth_con_init(context, auth.out()), "auth_con_init");
    return auth;
}

}  // namespace

KerberosData makeApRequest(krb5_context context, const krb5_creds& ticket) {
    const KerberosAuthContext owner = newAuthContext(context);
    krb5_auth_context auth = owner;
    KerberosData request(context);
    checkKerberos(krb5_mk_req_extended(context, &auth, 0, nullptr, const_cast<krb5_creds*>(&ticket),
                                       request.out()),
                  "mk_req_extended");
    return request;
}

KerberosTicket readOwnApRequest(krb5_context context, std::string_view request,
                                krb5_keytab keytab) {
    const KerberosAuthContext owner = newAuthContext(context);
    krb5_auth_context auth = owner;
    // Without the flag for time stamps the library opens no replay cache.
    krb5_auth_con_setflags(context, auth, 0);
    const krb5_data data = dataOf(request);
    KerberosTicket ticket(context);
    checkKerberos(krb5_rd_req(context, &auth, &data, nullptr, keytab, nullptr, ticket.out()),
                  "rd_req");
    return ticket;
}

AcceptedApRequest acceptApRequest(krb5_context context, std::string_view request,
                                  krb5_const_principal service, krb5_keytab keytab) {
    const KerberosAuthContext owner = newAuthContext(context);
    krb5_auth_context auth = owner;
    const krb5_data data = dataOf(request);
    AcceptedApRequest accepted{KerberosTicket(context)};
    krb5_flags options = 0;
    {
        // The library's lock on the replay file may be one that only keeps processes apart.
        static auto& replayCacheMutex = *new std::mutex;
        const std::lock_guard hold(replayCacheMutex);
        if (const auto code = krb5_rd_req(context, &auth, &data, service, keytab, &options,
                                          accepted.ticket.out()))
            throw SystemException("error decoding kerberos request", code);
    }
    if (options & AP_OPTS_MUTUAL_REQUIRED) {
        KerberosData reply(context);
        checkKerberos(krb5_mk_rep(context, auth, reply.out()), "generate reply");
        accepted.reply = textOf(*reply);
    }
    return accepted;
}

}  // namespace zorv
