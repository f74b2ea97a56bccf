// Made-up tickets for tests of credential caches. No KDC would accept them.
#pragma once

#include <string>

#include "base/kerberos/handles.h"
#include "safe/clock.h"

namespace zorv {

struct Ticket {
    std::string server = "krbtgt/CORP.TEST@CORP.TEST";
    time_t secondsLeft = 60;
    krb5_enctype enctype = ENCTYPE_AES256_CTS_HMAC_SHA1_96;
    time_t authtime = 1000;
};

inline KerberosCreds makeCreds(krb5_context context, krb5_principal client,
                               const Ticket& ticket = {}) {
    const KerberosPrincipal server = parsePrincipal(context, ticket.server);
    krb5_octet key[32]{};
    krb5_creds creds{};
    creds.client = client;
    creds.server = server;
    creds.keyblock = {KV5M_KEYBLOCK, ticket.enctype, sizeof key, key};
    creds.times.authtime = static_cast<krb5_timestamp>(ticket.authtime);
    creds.times.endtime = static_cast<krb5_timestamp>(wallSeconds() + ticket.secondsLeft);
    creds.ticket = dataOf("ticket");
    return copyKrb5Creds(context, creds);
}

}  // namespace zorv
