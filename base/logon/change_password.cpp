#include "base/logon/change_password.h"

#include "base/directory/caches.h"
#include "base/domains/agent_context.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_queries.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/change_password.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_names.h"
#include "base/logon/outcome.h"
#include "base/logon/prevalidation.h"
#include "base/tickets/kpasswd_server.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"
#include "base/users/attributes.h"
#include "base/users/password_times.h"
#include "base/users/user_helper.h"

namespace zorv {

namespace {

LogCategory logger(LOGON_LOG);

// The lifetime of a ticket that is used at once.
constexpr std::chrono::seconds SHORT_LIFETIME = std::chrono::minutes(5);
// The lifetime that is recorded for a new password when the logon with it fails.
constexpr std::chrono::seconds ASSUMED_PASSWORD_LIFETIME = std::chrono::days(14);

// The password has changed, so nothing that fails from here on is a failure of the change.
template <class Step>
void afterChange(Step step) {
    try {
        step();
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Problem retrieving credentials after password change: %s", e.what());
    }
}

// Besides the ticket of prevalidation, the daemon keeps a hash of the last password that was used.
void dropOfflineVerifiers(const ADObject& user) {
    dropUserServiceTicket(user);
    eraseAttrs(user, PASSWORD_VERIFIER);
    dcCache().storeUpdateAttrs(user, {std::begin(PASSWORD_VERIFIER), std::end(PASSWORD_VERIFIER)},
                               ZorvCache::Indexes::keep);
}

// Each Unix identity of an account is a cached object of its own. No index leads from the account
// to its further identities, so this walks over all cached users.
ADObjectList otherIdentitiesOf(const ADObject& user) {
    ADObjectList others;
    if (cacheKey(user) != user.guid())
        if (const ADObject main = dcCache().fetch(user.guid()); isUsable(main))
            others.push_back(main);
    const UserObjectHelper& users = UserObjectHelper::instance();
    std::string position;
    try {
        for (ADObject other = users.getFirstByName(position); !other.isNull();
             other = users.getNextByName(position)) {
            const Guid key = cacheKey(other);
            if (other.guid() == user.guid() && key != user.guid() && key != cacheKey(user))
                others.push_back(other);
        }
    } catch (const IOException& e) {
        LOG(logger, WARN, "Unable to find the other identities of %s: %s", user.dn().c_str(),
            e.what());
    }
    return others;
}

// Reads the user anew, logs on with the new password, and caches the user with its new times.
Logon tryNewPassword(KerberosContext& context, ADObject& user, const std::string& principal,
                     std::string_view password, std::chrono::seconds lifetime) {
    forgetOldPassword(user);
    afterChange([&] { user = readUserAnew(user); });
    Logon logon{.code = KRB5_KDC_UNREACH, .creds = KerberosCreds(context)};
    afterChange([&] {
        logon = getCredentialsForPrincipal(context, principal, password, {.lifetime = lifetime});
        if (logon.code == KRB5KDC_ERR_CLIENT_REVOKED)
            LOG(logger, DEBUG, "%s",
                KerbMessage(logon.code, "Disabled user failed password check:").c_str());
        else if (logon.code)
            throw KerberosException(KerbMessage(logon.code, "check password"), logon.code);
    });
    const bool expiryIsKnown = !logon.code && logon.passwordExpiresIn;
    updatePasswordTimes(
        user, &dcCache(),
        (expiryIsKnown ? *logon.passwordExpiresIn : ASSUMED_PASSWORD_LIFETIME).count());
    return logon;
}

// As at a logon, the key is kept only when the KDC that took the password proves itself.
void keepNewKey(KerberosContext& context, const Logon& logon, const std::string& principal,
                std::string_view password) {
    if (logon.code || !saveUserAuthInfoRequired()) return;
    context.setGicCallback({});
    if (verifyCredentials(context, *logon.creds, principal))
        saveUserAuthInfo(context, principal, getEncTypeFromCreds(*logon.creds), password,
                         logon.salt);
}

// Returns the administrator's principal name, also for a trusted domain whose directory this host
// can't read.
std::string adminPrincipal(const std::string& name, ADObject& admin) {
    try {
        return getKerberosName(name, admin);
    } catch (const BaseException& e) {
        const size_t at = name.find('@');
        const std::string domain = at == name.npos ? "" : name.substr(at + 1);
        if (e.rc() != result::NOT_FOUND || domain.empty() || isAltUpnSuffix(domain) ||
            !isOutBoundTrust(domain, true))
            throw;
        const std::string principal = name.substr(0, at + 1) + upper(domain);
        LOG(logger, DEBUG, "%s is from outbound trust domain.", principal.c_str());
        return principal;
    }
}

void checkAdminLogon(krb5_error_code code) {
    if (code == KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN || code == KRB5KDC_ERR_PREAUTH_FAILED ||
        code == KRB5KRB_AP_ERR_BAD_INTEGRITY)
        throw BaseException("Administrator name or password is incorrect", result::INVALID_USER);
    checkKdcAvailable(code);
    checkKerberos(code, "check administrator password");
}

}  // namespace

void forgetOldPassword(ADObject user) {
    clearAllUserAuthInfo(getKerberosName({}, user));
    dropOfflineVerifiers(user);
    for (const ADObject& other : otherIdentitiesOf(user)) dropOfflineVerifiers(other);
    dcCache().sync();
}

LoggedOnUser changeUserPassword(const std::string& name, std::string_view newPassword,
                                std::string_view oldPassword) {
    ADObject user = nullptr;
    const std::string principal = getKerberosName(name, user);
    LOG(logger, INFO, "Changing password for %s: ", principal.c_str());
    user[PN::ZORV_PREFERADLOGIN] = true;
    dcCache().storeUpdateAttrs(user, {PN::ZORV_PREFERADLOGIN}, ZorvCache::Indexes::keep);

    auto context = std::make_unique<KerberosContext>(cloneAgentContext());
    const KPasswdServerPin pin(DN::domainFromDN(user.dn()));
    const Logon old =
        getCredentialsForPrincipal(*context, principal, oldPassword,
                                   {.service = "kadmin/changepw", .lifetime = SHORT_LIFETIME});
    checkKerberos(old.code, "check old password");
    changeKrb5Password(*context, *old.creds, newPassword);

    Logon logon = tryNewPassword(*context, user, principal, newPassword, LogonRequest().lifetime);
    afterChange([&] { keepNewKey(*context, logon, principal, newPassword); });
    LOG(logger, DEBUG, "Stored user object for '%s'", name.c_str());
    return {std::move(context), std::move(logon.creds), user};
}

ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         krb5_ccache adminCache) {
    ADObject user = nullptr;
    const std::string principal = getKerberosName(name, user);
    KerberosContext context = cloneAgentContext();
    KerberosPrincipal admin(context);
    checkKerberos(krb5_cc_get_principal(context, adminCache, admin.out()), "get admin principal");
    LOG(logger, INFO, "%s setting password for %s", unparsePrincipal(context, admin).c_str(),
        principal.c_str());

    const KPasswdServerPin pin(DN::domainFromDN(user.dn()));
    setKrb5Password(context, adminCache, parsePrincipal(context, principal), newPassword);
    tryNewPassword(context, user, principal, newPassword, SHORT_LIFETIME);
    return user;
}

ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         const std::string& adminName, std::string_view adminPassword) {
    ADObject admin = nullptr;
    const std::string principal = adminPrincipal(adminName, admin);
    KerberosContext context = cloneAgentContext();
    const Logon logon = getCredentialsForPrincipal(context, principal, adminPassword);
    checkAdminLogon(logon.code);
    MemoryCCache cache(context, logon.creds->client);
    cache.store(*logon.creds);
    return setUserPassword(name, newPassword, cache);
}

}  // namespace zorv
