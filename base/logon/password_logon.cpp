#include "base/logon/password_logon.h"

#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/sid_domains.h"
#include "base/domains/agent_context.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/host/health.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_names.h"
#include "base/logon/outcome.h"
#include "base/logon/prevalidation.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"
#include "base/users/account_state.h"
#include "base/users/password_times.h"

namespace zorv {

namespace {

LogCategory logger(LOGON_LOG);

bool isDomainReachable(const ADObject& user) {
    if (!isConnected()) return false;
    const std::string domain = DN::domainFromDN(user.dn());
    // This host has no binding that shows the state of a domain which doesn't trust the joined
    // domain.
    return domain == joinedDomainName() || isOutBoundTrust(user, true) ||
           isOutBoundTrust(domain, false) || getBinding(domain)->checkConnection();
}

// Throws the reason for which the KDC has refused the account, if the user's object shows one.
void explainRevocation(const ADObject& user) {
    const Revocation revocation = mapKrbRevokedError(user);
    if (revocation.code != result::UNKNOWN_ERROR)
        throw BaseException(std::string(revocation.reason), revocation.code);
    LOG(logger, DEBUG,
        "Found nothing wrong with user account for '%s' (Replication delay?). Throwing the "
        "original Kerberos Revoke Exception",
        user.dn().c_str());
}

// Reads the user anew after the KDC's decision. That stands even if the directory fails now: a
// NETWORK_ERROR in its place would make the caller try the password offline.
void refreshUser(ADObject& user) {
    try {
        user = readUserAnew(user);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Cannot read %s anew: %s", user.dn().c_str(), e.what());
    }
}

void checkPasswordAccepted(krb5_error_code code, ADObject& user) {
    switch (code) {
        case KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN:
        case KRB5KRB_AP_ERR_BAD_INTEGRITY:
            // The account may have a new name, which the next logon is to use.
            expireCachedCopy(user);
            throw BaseException("unknown user", result::INVALID_USER);
        case KRB5KDC_ERR_PREAUTH_FAILED:
            throw BaseException("bad password", result::INVALID_PASSWORD);
        case KRB5KDC_ERR_KEY_EXP:
            refreshUser(user);
            updatePasswordTimes(user, &dcCache(), 0);
            throw BaseException("password expired", result::PASSWORD_EXPIRED);
        case KRB5KDC_ERR_CLIENT_REVOKED:
            refreshUser(user);
            explainRevocation(user);
            break;
        case KRB5KDC_ERR_SVC_UNAVAILABLE:
            LOG(logger, WARN,
                "The KDC returned KDC_ERR_SVC_UNAVAILABLE, the most likely cause of this is that "
                "the KDC cannot reach a global catalog");
    }
    checkKdcAvailable(code);
    checkKerberos(code, "check password");
}

// Verifies the KDC and returns the user's ticket for this host; null when `krb5.verify.credentials`
// is off.
KerberosTicket proveKdc(KerberosContext& context, const krb5_creds& tgt,
                        const std::string& principal, std::string_view password) {
    if (!msPamPrivEscalationFeatureEnabled() && !Props().getBool(PN::QUORAD_VALIDATE_KDC, true))
        return KerberosTicket(context);
    try {
        EnctypeList enctypes = getKrb5EncList({});
        enctypes.push_back(ENCTYPE_NULL);
        krb5_set_default_tgs_enctypes(context, enctypes.data());
        // A TGT with a time-limited membership can end before it is used.
        context.setGicCallback(password.empty() ? GicCallbackFn()
                                                : gic_with_password_callback(Shredder(password)));
        KerberosTicket ticket = verifyCredentials(context, tgt, principal);
        context.setGicCallback({});
        ResetSubSystemHealth(HEALTH_PWD_VERIFY);
        if (ticket) LOG(logger, DEBUG, "Credentials passed spoofing test.");
        return ticket;
    } catch (const ZORVException& e) {
        checkKdcAvailable(e.rc());
        if (e.rc() == KRB5KRB_AP_ERR_TKT_EXPIRED && msPamPrivEscalationFeatureEnabled())
            LOG(logger, DEBUG,
                "TGT for user %s has very short lifetime, and failed to while verify credential.",
                principal.c_str());
        SetSubSystemHealth(HEALTH_PWD_VERIFY, e, "Verify credentials");
        LOG(logger, DEBUG, "Unable to verify user's credentials: %s", e.what());
        throw;
    }
}

// An offline logon needs the salt to make the user's keys.
void keepSalt(const ADObject& user, const std::string& salt) {
    if (salt.empty() || salt == user.getString(PN::ZORV_USERSALT)) return;
    user[PN::ZORV_USERSALT] = salt;
    dcCache().storeUpdateAttrs(user, {PN::ZORV_USERSALT}, ZorvCache::Indexes::keep);
}

// A saved ticket that the current password doesn't decrypt is that of a former password.
void dropOutdatedTicket(krb5_context context, const ADObject& user, std::string_view password) {
    if (!user.hasValue(PN::ZORV_USERSERVICETICKET)) return;
    try {
        validateUserServiceTicket(context, user.dn(), password, user);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Dropping the saved ticket of %s: %s", user.dn().c_str(), e.what());
        dropUserServiceTicket(user);
    }
}

}  // namespace

LoggedOnUser getPlainTextUser(const std::string& name, std::string_view password, ADObject& user) {
    const std::string principal = getKerberosName(name, user);
    LOG(logger, DEBUG, "Getting user (user & pw) %s ", principal.c_str());
    if (!isDomainReachable(user)) {
        LOG(logger, DEBUG,
            "binding state indicates user or joined KDC is unreachable: failing over to cache");
        checkKdcAvailable(KRB5_KDC_UNREACH);
    }

    auto context = std::make_unique<KerberosContext>(cloneAgentContext());
    Logon logon = getCredentialsForPrincipal(*context, principal, password);
    checkPasswordAccepted(logon.code, user);
    LOG(logger, DEBUG, "Username/password are OK");

    // Nothing from the KDC's reply is stored before the KDC is verified.
    const KerberosTicket ticket = proveKdc(*context, *logon.creds, principal, password);
    // The KDC accepts nobody who is locked out or disabled. So a copy that says this is outdated,
    // and would refuse the user until it expires.
    if (mapKrbRevokedError(user).code != result::UNKNOWN_ERROR) refreshUser(user);
    if (logon.passwordExpiresIn)
        updatePasswordTimes(user, nullptr, logon.passwordExpiresIn->count());
    if (ticket) {
        if (applyLogonPac(*context, user, *ticket, logon.creds->times.endtime) ==
            PacResult::otherAccount) {
            // The name has passed to another account, which the next look-up is to find.
            dcCache().flush(user);
            throw BaseException("unknown user", result::INVALID_USER);
        }
        saveUserAuthInfo(*context, principal, getEncTypeFromCreds(*logon.creds), password,
                         logon.salt);
    }
    keepSalt(user, logon.salt);
    dropOutdatedTicket(*context, user, password);
    return {std::move(context), std::move(logon.creds), user};
}

}  // namespace zorv
