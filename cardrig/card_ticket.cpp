#include "cardrig/card_ticket.h"

#include <openssl/pem.h>

#include <cerrno>
#include <filesystem>
#include <set>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/profile.h"
#include "base/locate/kset.h"
#include "base/locate/service_records.h"
#include "base/locate/sites.h"
#include "cardrig/card_callbacks.h"
#include "cardrig/exceptions.h"
#include "cardrig/openssl_handles.h"
#include "cardrig/validation.h"

namespace smartcard {
namespace {

using namespace zorv;
namespace fs = std::filesystem;
using Options = KerberosHandle<krb5_get_init_creds_opt*, krb5_get_init_creds_opt_free>;
using Exchange = KerberosHandle<krb5_init_creds_context, krb5_init_creds_free>;

LogCategory logger("smartcard.pkinit");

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

void freeInfos(STACK_OF(X509_INFO) * infos) { sk_X509_INFO_pop_free(infos, X509_INFO_free); }

// Whether the plug-in can take authorities from this file.
bool holdsAuthority(const fs::path& path) {
    std::error_code ignored;
    if (!fs::is_regular_file(path, ignored)) return false;
    const OpenSslPtr<BIO, BIO_free> file(BIO_new_file(path.c_str(), "r"));
    const OpenSslPtr<STACK_OF(X509_INFO), freeInfos> infos(
        file ? PEM_X509_INFO_read_bio(file.get(), nullptr, nullptr, const_cast<char*>(""))
             : nullptr);
    ERR_clear_error();
    for (int i = 0; i < sk_X509_INFO_num(infos.get()); ++i)
        if (sk_X509_INFO_value(infos.get(), i)->x509) return true;
    return false;
}

// The files with the authorities that may have issued a KDC's certificate. They are given to the
// plug-in one by one, since it refuses a folder with any file that it can't read.
std::set<std::string> authorityFiles() {
    std::set<std::string> files;
    for (const fs::directory_entry& entry : fs::directory_iterator(CA_DIRECTORY)) {
        std::error_code error;
        // Most files have a link beside them that `openssl rehash` has made.
        const fs::path path = fs::canonical(entry, error);
        if (!error && (files.contains(path) || holdsAuthority(path)))
            files.insert(path);
        else
            LOG(logger, INFO, "%s holds no certificate that can be read", entry.path().c_str());
    }
    if (files.empty())
        throw Exception(VS("No certificate of an authority can be read in %s", CA_DIRECTORY));
    return files;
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
    for (const std::string& file : authorityFiles()) set("X509_anchors", "FILE:" + file);
    return options;
}

// The names of which a KDC's certificate must carry one. Controllers' certificates often have DNS
// names only. No controller is asked, since a slow one would hold the logon up.
std::set<std::string> namesOfKdcs(std::string_view realm) {
    const std::string domain = lower(realm);
    std::set<std::string> names{domain};
    if (const std::string favorite = getDCFromKset(domain, ServiceType::kdc, false);
        !favorite.empty())
        names.insert(lower(favorite));
    const DomainSites sites = getDomainSites(domain, domain == getKsetDomain());
    // Some controllers are listed for their site only.
    for (const std::string& site : std::set{sites.preferred, sites.nextClosest, std::string()}) {
        try {
            const auto kdcs = PropLookup(ServiceType::kdc, domain, site);
            for (const ServerEntry& kdc : kdcs ? *kdcs : ServerList()) names.insert(kdc.name);
        } catch (const ZORVException& e) {
            LOG(logger, INFO, "Looking up the KDCs of %s failed: %s", domain.c_str(), e.what());
        }
    }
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
    const std::set<std::string> kdcNames = namesOfKdcs(textOf(client->realm));
    const ScopedRelations relations({
        {"pkinit_kdc_hostname", {kdcNames.begin(), kdcNames.end()}},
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
