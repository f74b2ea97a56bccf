/*
 * Gets initial Kerberos tickets for a password, a single key or a keytab. Text names pass through
 * `getCredentialsForPrincipal` into `getCredentials`, which picks the enctypes, may ask the KDC
 * for the salt first, and then has `tryLogon` make the real request. The outcome gathers in one
 * `Logon`: the expiry callback, the library's return code and the context's last status each fill
 * a part of it. A refusal by the KDC is returned there as a code, while a request that can't be
 * built throws. `getCredentialWithKeytab` takes a separate path with its own options and throws on
 * a refusal too.
 */
#include "base/kerberos/logon.h"

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/addresses.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/salt.h"
#include "base/system/windows_errors.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

using Options = KerberosHandle<krb5_get_init_creds_opt*, krb5_get_init_creds_opt_free>;

// The first code means that controllers were named but none answered, the second that none was
// found for the realm. Neither says anything about the password.
bool isUnreachable(krb5_error_code code) {
    return code == KRB5_KDC_UNREACH || code == KRB5_REALM_CANT_RESOLVE;
}

// Without addresses a ticket is good everywhere.
KerberosAddresses ticketAddresses(krb5_context context) {
    if (Props().getBool(PN::QUORAD_KRB5_USE_ADDRESSES, defaults::QUORAD_KRB5_USE_ADDRESSES)) {
        std::string extra = Props().getProperty(PN::QUORAD_KRB5_EXTRA_ADDRESSES);
        if (Props().getBool(PN::QUORAD_KRB5_SEND_NETBIOS_NAME, true))
            extra = "netbios:" + loadSettingWithDefault("prew2k.host", "") + "," + extra;
        try {
            return localAddressesWithExtra(context, extra);
        } catch (const KerberosException& e) {
            // A host whose addresses can't be listed still logs on: control falls through to the
            // empty list below, and the ticket is then bound to no address.
            LOG(logger, DEBUG, "Failed to get os local addresses: %s", e.what());
        }
    }
    return KerberosAddresses(context);
}

// Wraps the key in a keytab with one entry, which lives just as long as this call. The entry
// borrows the principal and the key from the caller, so it must not be freed here.
krb5_error_code logonWithKey(krb5_context context, krb5_creds* creds, krb5_principal client,
                             const krb5_keyblock& key, const char* service,
                             krb5_get_init_creds_opt* options) {
    // The library accepts a key only from a keytab. A MEMORY keytab vanishes when it is closed.
    KerberosKeytabHolder keytab(context);
    krb5_keytab_entry entry{};
    entry.principal = client;
    entry.key = key;
    // MEMORY keytabs are shared by name throughout the process. The address of a local variable
    // gives a name that no other call running at the same time can have, so two logons don't see
    // each other's keys.
    const std::string name = VS("MEMORY:%p", static_cast<const void*>(&entry));
    if (const auto code = krb5_kt_resolve(context, name.c_str(), keytab.out())) return code;
    if (const auto code = krb5_kt_add_entry(context, keytab, &entry)) return code;
    return krb5_get_init_creds_keytab(context, creds, client, keytab, 0, service, options);
}

// The library calls this during a password logon when the KDC's reply tells about expiry. A
// `password` of 0 means that no expiry time was given and is stored as -1, which `Logon` defines
// as never. A password that ends 3600 seconds from now is stored as 3600. If the callback isn't
// called, the optional stays empty.
void krb5_init_creds_expire_callback(krb5_context context, void* expiresIn, krb5_timestamp password,
                                     krb5_timestamp account, krb5_boolean isLastRequest) {
    LOG(logger, DEBUG, "Password Expiration: %d, Account Expiration: %d, is_last_req:%d.", password,
        account, isLastRequest);
    krb5_timestamp now = 0;
    krb5_timeofday(context, &now);
    *static_cast<std::optional<std::chrono::seconds>*>(expiresIn) =
        std::chrono::seconds(password ? toUnixTime(password) - toUnixTime(now) : -1);
}

// Makes one logon attempt and fills `logon`, except for its salt. With `knownSalt` the first
// request already carries pre-authentication; without it the library first asks the KDC for the
// salt.
void tryLogon(KerberosContext& context, krb5_principal client, std::string_view password,
              const LogonRequest& request, EnctypeList& enctypes, std::string_view knownSalt,
              Logon& logon) {
    // The options keep bare pointers to the enctypes, addresses, pre-authentication list and salt.
    // These objects must therefore stay alive and in place until the library call at the end has
    // returned.
    Options options(context);
    checkKerberos(krb5_get_init_creds_opt_alloc(context, options.out()),
                  "krb5_get_init_creds_opt_alloc");
    // `krb5_deltat` has 32 bits. The default of 365 days is 31,536,000 seconds and fits; a
    // lifetime above 2,147,483,647 seconds would not.
    const auto lifetime = static_cast<krb5_deltat>(request.lifetime.count());
    krb5_get_init_creds_opt_set_tkt_life(options, lifetime);
    krb5_get_init_creds_opt_set_renew_life(options, lifetime);
    krb5_get_init_creds_opt_set_forwardable(
        options, Props().getBool(PN::KRB5_FORWARDABLE_USER_TICKETS, true));
    krb5_get_init_creds_opt_set_proxiable(options, false);
    krb5_get_init_creds_opt_set_canonicalize(options, false);
    krb5_get_init_creds_opt_set_etype_list(options, enctypes.data(),
                                           static_cast<int>(enctypes.size()));
    const KerberosAddresses addresses = ticketAddresses(context);
    krb5_get_init_creds_opt_set_address_list(options, addresses);

    // An encrypted timestamp can be sent at once when the key is at hand or can be derived with a
    // known salt. In the other cases the list is left unset, and the KDC's first answer tells the
    // library which enctype and salt to use.
    krb5_preauthtype timestamp = KRB5_PADATA_ENC_TIMESTAMP;
    krb5_data salt = dataOf(knownSalt);
    if (request.key || salt.length)
        krb5_get_init_creds_opt_set_preauth_list(options, &timestamp, 1);
    if (salt.length) krb5_get_init_creds_opt_set_salt(options, &salt);

    // The salt lookup has used the same context, so an old status could otherwise be reported as
    // the reason for this attempt's failure.
    context.clearLastStatus();
    // For a null service the library asks for the ticket-granting ticket of the client's realm.
    const char* service = request.service.empty() ? nullptr : request.service.c_str();
    if (request.key) {
        // No expiry callback is installed on this path, so `passwordExpiresIn` stays empty for a
        // logon with a key.
        logon.code = withKdcFailover([&] {
            return logonWithKey(context, logon.creds.out(), client, *request.key, service, options);
        });
    } else {
        checkKerberos(
            krb5_get_init_creds_opt_set_expire_callback(
                context, options, krb5_init_creds_expire_callback, &logon.passwordExpiresIn),
            "krb5_get_init_creds_opt_set_expire_callback");
        logon.code = withKdcFailover([&] {
            // The view need not end with a zero byte, hence the terminated copy, which lasts until
            // the call returns. There is no prompter, so the library can't ask for a new password,
            // and an expired one comes back as KRB5KDC_ERR_KEY_EXP.
            return krb5_get_init_creds_password(context, logon.creds.out(), client,
                                                Shredder(password).c_str(), nullptr, nullptr, 0,
                                                service, options);
        });
    }
    logon.status = context.lastStatus();
    if (logon.status)
        LOG_DIAG(logger, "KRB-ERROR NT status: (%d)%s", logon.status,
                 winErrorToString(logon.status));
}

}  // namespace

Logon getCredentials(KerberosContext& context, krb5_principal user, std::string_view password,
                     const LogonRequest& request) {
    // The library would cut the password at the zero byte, and so accept a wrong password.
    if (password.find('\0') != password.npos)
        return {.code = KRB5KDC_ERR_PREAUTH_FAILED, .creds = KerberosCreds(context)};
    const KerberosPrincipal client = withUpperCaseRealm(context, user);
    const std::string name = unparsePrincipal(context, client);
    LOG_DIAG(logger, "getCredentials for %s", name.c_str());
    // A key fits one enctype only, so nothing else may be offered to the KDC. For a password the
    // configured list applies; its first entry is used below, so it must not be empty.
    EnctypeList enctypes = request.key ? EnctypeList{request.key->enctype}
                                       : getKrb5EncList(upper(textOf(user->realm)));
    Logon logon{.creds = KerberosCreds(context)};

    // An empty `salt` tells `tryLogon` to let the library find the salt by itself. The lookup is
    // limited to AES because an RC4 key is derived without a salt.
    std::string salt;
    if (!request.key && isAES(enctypes.front()) &&
        Props().getBool(PN::QUORAD_FORCE_SALT_LOOKUP, defaults::QUORAD_FORCE_SALT_LOOKUP)) {
        // Only an unreachable KDC ends the logon here, since a second request would meet the same
        // obstacle. After other errors the logon goes on, and its own code is the one reported.
        const SaltAnswer answer = GetSaltFromKDC(context, client);
        if (isUnreachable(answer.code)) {
            logon.code = answer.code;
            return logon;
        }
        // The caller gets the salt even when the logon can't use it. If the list starts with
        // AES256 and the KDC names RC4, `logon.salt` is set but `salt` stays empty, and the first
        // request goes out without pre-authentication.
        logon.salt = answer.salt;
        // An old account may lack a key of our first enctype, and pre-authentication with it would
        // fail.
        if (answer.enctype == enctypes.front()) salt = answer.salt;
    }
    tryLogon(context, client, password, request, enctypes, salt, logon);

    if (logon.code)
        LOG_DIAG(logger, "Error: %s for user %s (enctype: %s)",
                 KerbMessage(logon.code, "get creds").c_str(), name.c_str(),
                 enctypeName(enctypes.front()).c_str());
    else if (logon.passwordExpiresIn)
        LOG_DIAG(logger, "password will expire in %lld seconds for user %s",
                 static_cast<long long>(logon.passwordExpiresIn->count()), name.c_str());
    return logon;
}

Logon getCredentialsForPrincipal(KerberosContext& context, const std::string& name,
                                 std::string_view password, const LogonRequest& request,
                                 std::string_view defaultRealm) {
    KerberosPrincipal client(context);
    try {
        client = parsePrincipal(context, name, std::string(defaultRealm));
    } catch (const KerberosException& e) {
        throw BadDataException("parse name", e.rc());
    }
    return getCredentials(context, client, password, request);
}

KerberosCreds getCredentialWithKeytab(krb5_context context, krb5_principal client,
                                      const std::string& keytabPath,
                                      const std::vector<std::string>& enctypeNames) {
    // Keeps the caller's order and drops unknown names and single DES. From "des-cbc-md5",
    // "aes256-cts", "rot13" just AES256 remains. If nothing remains, the function throws before it
    // opens the keytab.
    EnctypeList enctypes;
    for (const std::string& name : enctypeNames) {
        const auto enctype = enctypeFromName(name);
        if (enctype && !isSingleDes(*enctype))
            enctypes.push_back(*enctype);
        else
            LOG(logger, DEBUG, "Skipping unknown enctype: %s", name.c_str());
    }
    if (enctypes.empty())
        checkKerberos(KRB5_PROG_ETYPE_NOSUPP, "verify provided encryption string list");

    krb5_get_init_creds_opt options{};
    krb5_get_init_creds_opt_set_tkt_life(&options, 24 * 60 * 60);
    krb5_get_init_creds_opt_set_forwardable(&options, true);
    krb5_get_init_creds_opt_set_etype_list(&options, enctypes.data(),
                                           static_cast<int>(enctypes.size()));

    const KerberosKeytabHolder keytab = openKeytab(context, keytabPath);
    // The library compares principals in a keytab exactly, including case, so the request is made
    // with the spelling that was looked up there.
    const KerberosPrincipal spelling = spellingInKeytab(context, client, keytabPath);
    KerberosCreds creds(context);
    checkKerberos(withKdcFailover([&] {
                      return krb5_get_init_creds_keytab(context, creds.out(), spelling, keytab, 0,
                                                        nullptr, &options);
                  }),
                  "get initial credential using keytab");
    return creds;
}

// The closure owns the password and can be called again whenever a new TGT is needed. `creds` is
// overwritten even when the logon fails, so callers must go by the returned code.
GicCallbackFn gic_with_password_callback(Shredder password) {
    return [password = std::move(password)](KerberosContext& context, KerberosCreds& creds,
                                            krb5_principal client) {
        Logon logon = getCredentials(context, client, password);
        creds = std::move(logon.creds);
        return logon.code;
    };
}

}  // namespace zorv
