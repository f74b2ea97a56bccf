#include "cardrig/card_ticket.h"

#include <cerrno>

#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/profile.h"
#include "base/kerberos/slots.h"
#include "cardrig/card_callbacks.h"
#include "cardrig/exceptions.h"
#include "cardrig/validation.h"

namespace smartcard {
namespace {

using namespace zorv;
using Options = KerberosHandle<krb5_get_init_creds_opt*, krb5_get_init_creds_opt_free>;
using Exchange = KerberosHandle<krb5_init_creds_context, krb5_init_creds_free>;

// The ticket lifetime to ask for. The KDC cuts it down to what its policy allows.
constexpr krb5_deltat LIFETIME = 365 * 24 * 3600;

// What the library ends with when it can't use the KDC's reply. Once in some hundred exchanges the
// plug-in and the KDC derive different keys from their Diffie-Hellman exchange, and a new exchange
// succeeds. A refused KDC certificate gives the same code.
constexpr krb5_error_code UNUSABLE_REPLY = EIO;
constexpr int MOST_ATTEMPTS = 3;

void check(krb5_error_code code, const char* function) {
    if (code) throw PkinitException(code, function + std::string(" failed"));
}

// Parses `principal` as an enterprise name, which the KDC also finds among user principal names.
KerberosPrincipal parseClient(krb5_context context, const std::string& principal) {
    KerberosPrincipal client(context);
    check(krb5_parse_name_flags(context, principal.c_str(), KRB5_PRINCIPAL_PARSE_ENTERPRISE,
                                client.out()),
          "krb5_parse_name");
    if (const size_t at = principal.rfind('@'); at != std::string::npos)
        check(krb5_set_principal_realm(context, client, upper(principal.substr(at + 1)).c_str()),
              "krb5_parse_name");
    return client;
}

// The list also tells the KDC in which envelopes it may send a key.
EnctypeList wantedEnctypes() {
    EnctypeList enctypes = getKrb5EncList({});
    enctypes.push_back(ENCTYPE_DES3_CBC_ENV);
    if (!FIPSHelper::isStarted()) enctypes.push_back(ENCTYPE_RC2_CBC_ENV);
    return enctypes;
}

// The options point into `enctypes`.
Options makeOptions(krb5_context context, EnctypeList& enctypes) {
    Options options(context);
    check(krb5_get_init_creds_opt_alloc(context, options.out()), "krb5_get_init_creds_opt_alloc");
    krb5_get_init_creds_opt_set_tkt_life(options, LIFETIME);
    krb5_get_init_creds_opt_set_renew_life(options, LIFETIME);
    krb5_get_init_creds_opt_set_forwardable(options, true);
    krb5_get_init_creds_opt_set_canonicalize(options, true);
    krb5_get_init_creds_opt_set_etype_list(options, enctypes.data(),
                                           static_cast<int>(enctypes.size()));
    check(krb5_get_init_creds_opt_set_pac_request(context, options, true),
          "krb5_get_init_creds_opt_set_pac_request");
    const auto set = [&](const char* name, const std::string& value) {
        check(krb5_get_init_creds_opt_set_pa(context, options, name, value.c_str()),
              "krb5_get_init_creds_opt_set_pa");
    };
    set("X509_user_identity", VS("PKCS11:module_name=%s", BRIDGE_PATH));
    set("X509_anchors", VS("DIR:%s", CA_DIRECTORY));
    return options;
}

// Controllers' certificates often have DNS names only.
std::vector<std::string> namesOfKdcs(std::string_view realm) {
    std::vector<std::string> names = controllersOfSlot()(lower(realm), true);
    names.push_back(lower(realm));
    return names;
}

krb5_error_code requestTicket(krb5_context context, krb5_principal client,
                              krb5_get_init_creds_opt* options, KerberosCreds& creds) {
    Exchange exchange(context);
    krb5_error_code code =
        krb5_init_creds_init(context, client, nullptr, nullptr, 0, options, exchange.out());
    if (!code) code = krb5_init_creds_get(context, exchange);
    return code ? code : krb5_init_creds_get_creds(context, exchange, creds.out());
}

}  // namespace

KerberosCreds krb5_get_init_creds_pkinit(KerberosContext& context, const std::string& principal,
                                         const Identity& identity, KdcUsage kdcUsage) {
    const KerberosPrincipal client = parseClient(context, principal);
    const BridgedIdentity bridge(identity);
    const ScopedRelations relations({
        {"pkinit_kdc_hostname", namesOfKdcs(textOf(client->realm))},
        {"pkinit_eku_checking", {kdcUsage == KdcUsage::kdc ? "kpKDC" : "kpServerAuth"}},
        // The certificate has been chosen already.
        {"pkinit_cert_match", {}},
    });
    EnctypeList enctypes = wantedEnctypes();
    const Options options = makeOptions(context, enctypes);
    KerberosCreds creds(context);
    krb5_error_code code = UNUSABLE_REPLY;
    for (int attempt = 0; attempt < MOST_ATTEMPTS && code == UNUSABLE_REPLY; ++attempt)
        code = withKdcFailover([&] { return requestTicket(context, client, options, creds); });
    check(code, __func__);
    return creds;
}

}  // namespace smartcard
