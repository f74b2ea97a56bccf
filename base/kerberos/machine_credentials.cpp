/*
 * Gets tickets for a principal from the default keytab, trying one enctype after another until the
 * KDC accepts a key. The enctype that worked is saved as a setting and tried first next time.
 * `getMachineCreds` does the work and also says when to renew; the other two entry points put its
 * ticket into a cache or hand it to a Kerberos context that needs a TGT. Failures are thrown,
 * never returned as codes.
 */
#include "base/kerberos/machine_credentials.h"

#include <unistd.h>

#include <optional>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/user_ccache.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.adhelpers");

constexpr const char* PREFERRED_ENCTYPE = "preferred.enctype";

// An unset name and an unknown one both give an empty result, so the configured enctypes alone are
// tried. The next success then saves a valid name.
std::optional<krb5_enctype> preferredEnctype() {
    const std::string name = loadSettingWithDefault(PREFERRED_ENCTYPE, "");
    if (name.empty()) {
        LOG(logger, DEBUG, "No preferred enctype is set. Trying velmorix.conf enctype list");
        return std::nullopt;
    }
    const auto enctype = enctypeFromName(name);
    if (!enctype)
        LOG(logger, WARN, "KSET parameter: %s has unknown value %s", PREFERRED_ENCTYPE,
            name.c_str());
    return enctype;
}

// The setting affects just the order of the tries, so a failure to save it is logged and the
// ticket is still used.
void savePreferredEnctype(krb5_enctype enctype) {
    const std::string name = enctypeName(enctype);
    try {
        saveSetting(PREFERRED_ENCTYPE, name, SettingAccess::open);
    } catch (const ZORVException&) {
        LOG(logger, WARN, "Update preferred encryption type to %s, failed", name.c_str());
    }
}

// The preferred enctype goes in first so that it is tried first. Without a configured list it may
// be the only entry. If it is missing too, the list is empty, and `getMachineCreds` throws its
// initial KRB5KDC_ERR_ETYPE_NOSUPP without asking a KDC.
EnctypeList enctypesToTry(std::optional<krb5_enctype> preferred) {
    EnctypeList enctypes;
    if (preferred && isUsableEnctype(*preferred)) enctypes.push_back(*preferred);
    try {
        for (const krb5_enctype enctype : getKrb5EncList("")) addUniqueEnctype(enctypes, enctype);
    } catch (const ConfFileException&) {
        // `getKrb5EncList` has logged that no enctype is configured.
    }
    return enctypes;
}

// Offers a single enctype, so that the returned code speaks for that key alone. The timestamp goes
// with the first request, which saves a round trip. An empty `service` asks for a TGT.
krb5_error_code askWithKey(krb5_context context, krb5_creds* creds, krb5_principal client,
                           krb5_keytab keytab, krb5_enctype enctype, std::chrono::seconds lifetime,
                           const std::string& service) {
    krb5_get_init_creds_opt options{};
    krb5_get_init_creds_opt_set_tkt_life(&options, static_cast<krb5_deltat>(lifetime.count()));
    krb5_get_init_creds_opt_set_forwardable(&options, true);
    krb5_preauthtype timestamp = KRB5_PADATA_ENC_TIMESTAMP;
    krb5_get_init_creds_opt_set_preauth_list(&options, &timestamp, 1);
    krb5_get_init_creds_opt_set_etype_list(&options, &enctype, 1);
    return withKdcFailover([&] {
        return krb5_get_init_creds_keytab(context, creds, client, keytab, 0,
                                          service.empty() ? nullptr : service.c_str(), &options);
    });
}

time_t halfLifeOf(krb5_context context, const krb5_creds& creds) {
    krb5_timestamp now = 0;
    checkKerberos(krb5_timeofday(context, &now), "getting TOD");
    const time_t start = toUnixTime(now);
    const time_t end = toUnixTime(creds.times.endtime);
    // Halving before adding keeps the sum from overflowing a narrow `time_t`, and loses at most a
    // second. With now at 1000 and the end at 37000, the result is 500 + 18500 = 19000, half of
    // the ten hours that remain.
    const time_t refresh = start / 2 + end / 2;
    LOG(logger, DEBUG, "Real ticket life time = %lld secs", static_cast<long long>(end - start));
    LOG(logger, DEBUG, "Paranoid life time = %lld secs", static_cast<long long>(refresh - start));
    return refresh;
}

}  // namespace

std::string getMachineCCacheName() {
    return "FILE:" + Props().getProperty(PN::QUORAD_KRB5_CCACHE_FILE, "/etc/krb5.ccache");
}

MachineCredentials getMachineCreds(krb5_context context, krb5_principal client,
                                   std::chrono::seconds lifetime, const std::string& service) {
    LOG(logger, DEBUG, "acquiring machine credentials");
    const KerberosKeytabHolder keytab = openKeytab(context);
    const KerberosPrincipal account = spellingInKeytab(context, client);
    const auto preferred = preferredEnctype();
    // Holds the most telling refusal so far. The initial value stands when the KDC supports none
    // of the enctypes, or when there were none to try.
    krb5_error_code failure = KRB5KDC_ERR_ETYPE_NOSUPP;
    for (const krb5_enctype enctype : enctypesToTry(preferred)) {
        KerberosCreds creds(context);
        const krb5_error_code code =
            askWithKey(context, creds.out(), account, keytab, enctype, lifetime, service);
        switch (code) {
            case 0: {
                LOG(logger, DEBUG, "Domain controller accepted credentials");
                // An empty preference is unequal to every enctype, so the first success is saved,
                // while an unchanged preference isn't written again.
                if (enctype != preferred) savePreferredEnctype(enctype);
                // Has to be computed before the return statement moves `creds` away.
                const time_t refreshTime = halfLifeOf(context, *creds);
                return {std::move(creds), refreshTime};
            }
            // Without a KDC there is no point in trying another enctype.
            case KRB5_KDC_UNREACH:
                // The code is nonzero here, so this call throws and the loop ends.
                checkKerberos(code, "get machine credentials");
                break;
            case KRB5_REALM_CANT_RESOLVE:
                throw BaseException(KerbMessage(code, "KDC refused skey"), result::NETWORK_ERROR);
            case KRB5KDC_ERR_ETYPE_NOSUPP:
                LOG(logger, DEBUG,
                    "Encryption (id %d) is not supported by KDC. Try next in the list", enctype);
                break;
            // The keytab has no key of this enctype. That must not hide what the KDC said to
            // another key, since callers recover from refused keys.
            case KRB5_PREAUTH_FAILED:
            case KRB5_KT_NOTFOUND:
                // Fills in only for the initial value. If AES256 is refused by the KDC and AES128
                // is missing from the keytab, the refusal stays. In the reverse order the default
                // branch replaces the missing key with the refusal.
                if (failure == KRB5KDC_ERR_ETYPE_NOSUPP) failure = code;
                break;
            default:
                failure = code;
        }
    }
    throw KerberosException(KerbMessage(failure, "KDC refused skey"), failure);
}

time_t getMachineCredsToCCache(krb5_context context, const std::string& cacheName,
                               krb5_principal client, std::chrono::seconds lifetime) {
    const MachineCredentials machine = getMachineCreds(context, client, lifetime);
    // The cache file is to belong to the effective user and group of this process, with `client`
    // as its principal in the caller's spelling. The returned time tells the caller when to fetch
    // a new ticket.
    storeUserCredentials(context, cacheName,
                         {geteuid(), getegid(), unparsePrincipal(context, client)}, *machine.creds);
    return machine.refreshTime;
}

// Returns 0 or throws; a caller that looks only at the code would miss the failures.
krb5_error_code gic_with_keytab_callback(KerberosContext& context, KerberosCreds& creds,
                                         krb5_principal client) {
    creds = getMachineCreds(context, client, std::chrono::days(1)).creds;
    return 0;
}

}  // namespace zorv
