#include "base/kerberos/ap_request.h"

#include <mutex>
#include <vector>

#include "base/foundation/shredder.h"
#include "base/foundation/text.h"
#include "base/kerberos/der.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/profile.h"

namespace zorv {

namespace {

KerberosAuthContext newAuthContext(krb5_context context) {
    KerberosAuthContext auth(context);
    checkKerberos(krb5_auth_con_init(context, auth.out()), "auth_con_init");
    return auth;
}

constexpr char BAD_REQUEST[] = "The AP-REQ has no readable ticket";

// The ticket in an AP-REQ (RFC 4120, section 5.5.1).
KerberosTicket ticketIn(krb5_context context, std::string_view request) {
    der::Reader fields = der::Reader(request)
                             .enter(der::application(14), BAD_REQUEST)
                             .enter(der::SEQUENCE, BAD_REQUEST);
    for (const uint8_t number : {0, 1, 2}) fields.require(der::field(number), BAD_REQUEST);
    const krb5_data encoded = dataOf(fields.require(der::field(3), BAD_REQUEST));
    KerberosTicket ticket(context);
    checkKerberos(krb5_decode_ticket(&encoded, ticket.out()), "krb5_decode_ticket");
    return ticket;
}

// Returns the ticket's encrypted part. The library's own function for this also checks the realms.
Shredder decryptTicket(krb5_context context, const krb5_ticket& ticket, krb5_keytab keytab) {
    const krb5_enc_data& sealed = ticket.enc_part;
    for (const KerberosKeytabEntry& entry : readKeytab(context, keytab)) {
        Shredder content(sealed.ciphertext.length, '\0');
        krb5_data clear = dataOf(content);
        if (entry->key.enctype == sealed.enctype &&
            !krb5_c_decrypt(context, &entry->key, KRB5_KEYUSAGE_KDC_REP_TICKET, nullptr, &sealed,
                            &clear))
            return content;
    }
    throw KerberosException(BAD_REQUEST, KRB5KRB_AP_ERR_BAD_INTEGRITY);
}

// The realms that a ticket has come through, from its decrypted part (RFC 4120, section 5.3). A
// name with a dot at its end is a prefix of the name before it (section 3.3.3.2).
std::vector<std::string> transitedRealms(std::string_view encTicketPart) {
    der::Reader fields = der::Reader(encTicketPart)
                             .enter(der::application(3), BAD_REQUEST)
                             .enter(der::SEQUENCE, BAD_REQUEST);
    for (const uint8_t number : {0, 1, 2, 3}) fields.require(der::field(number), BAD_REQUEST);
    der::Reader transited =
        fields.enter(der::field(4), BAD_REQUEST).enter(der::SEQUENCE, BAD_REQUEST);
    transited.require(der::field(0), BAD_REQUEST);
    const std::string_view list =
        transited.enter(der::field(1), BAD_REQUEST).require(der::OCTET_STRING, BAD_REQUEST);
    std::vector<std::string> realms;
    for (std::string& realm : tokenize(list, ",")) {
        if (realm.ends_with('.') && !realms.empty()) realm += realms.back();
        realms.push_back(std::move(realm));
    }
    return realms;
}

// Calls `read`, which passes the request to `krb5_rd_req`, and returns its code.
//
// The library checks by itself which realms a ticket has come through, unless the ticket says that
// its KDC has checked them. Without [capaths] it allows only realms whose names lie between those
// of the client and the host, which the domains of a forest need not do. Windows never says that it
// has checked, but issues no ticket over a path without trust. Only our domain's controllers and
// this host have the key of the ticket, so the path in it is the one that they have accepted.
template <class Read>
krb5_error_code acceptAnyPath(krb5_context context, std::string_view request, krb5_keytab keytab,
                              const Read& read) {
    const krb5_error_code code = read();
    if (code != KRB5KRB_AP_ERR_ILL_CR_TKT) return code;
    const KerberosTicket ticket = ticketIn(context, request);
    const Shredder content = decryptTicket(context, *ticket, keytab);
    const std::string ownRealm(textOf(ticket->server->realm));
    const ScopedRelations capaths({{ownRealm, transitedRealms(content)}});
    return read();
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
    const krb5_data data = dataOf(request);
    KerberosTicket ticket(context);
    const auto read = [&] {
        const KerberosAuthContext owner = newAuthContext(context);
        krb5_auth_context auth = owner;
        // Without the flag for time stamps the library opens no replay cache.
        krb5_auth_con_setflags(context, auth, 0);
        return krb5_rd_req(context, &auth, &data, nullptr, keytab, nullptr, ticket.out());
    };
    checkKerberos(acceptAnyPath(context, request, keytab, read), "rd_req");
    return ticket;
}

AcceptedApRequest acceptApRequest(krb5_context context, std::string_view request,
                                  krb5_const_principal service, krb5_keytab keytab) {
    KerberosAuthContext auth(context);
    const krb5_data data = dataOf(request);
    AcceptedApRequest accepted{KerberosTicket(context)};
    krb5_flags options = 0;
    {
        // The library's lock on the replay file may be one that only keeps processes apart.
        static auto& replayCacheMutex = *new std::mutex;
        const std::lock_guard hold(replayCacheMutex);
        const auto read = [&] {
            auth = newAuthContext(context);
            krb5_auth_context borrowed = auth;
            return krb5_rd_req(context, &borrowed, &data, service, keytab, &options,
                               accepted.ticket.out());
        };
        if (const auto code = acceptAnyPath(context, request, keytab, read))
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
