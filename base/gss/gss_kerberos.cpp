#include "base/gss/gss_kerberos.h"

#include <unistd.h>

#include "base/audit/trusted_path.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"

namespace zorv {

namespace {

LogCategory logger("smb.util.kerberos");

KerberosCCacheHolder openCache(krb5_context context, const std::string& name) {
    LOG(logger, TRACE, "Acquire non-default credentials (ccacheName=%s).", name.c_str());
    KerberosCCacheHolder cache(context);
    if (const krb5_error_code code = name.empty()
                                         ? krb5_cc_default(context, cache.out())
                                         : krb5_cc_resolve(context, name.c_str(), cache.out()))
        throw GSSCredException(
            "GSSCredential::acquireCred- krb5_cc_resolve() failed - ccname=" + name, code);
    return cache;
}

std::string ownerOf(krb5_context context, krb5_ccache cache) {
    KerberosPrincipal owner(context);
    if (const krb5_error_code code = krb5_cc_get_principal(context, cache, owner.out()))
        throw GSSCredException(
            "GSSCredential::acquireCred - unable to get principal for given ccache ", code);
    return unparsePrincipal(context, owner);
}

}  // namespace

std::string findOwnCCache() { return findUserCCache(KerberosContext(), getuid(), true); }

GSSKerberos::GSSKerberos(const std::string& targetName, const GSSCredential& credential,
                         Protection protection, GssStyle style) {
    KerberosContext context;
    context.setGicCallback(credential.gicCallback);
    const KerberosPrincipal target = parsePrincipal(context, targetName);
    m_targetName = unparsePrincipal(context, target);
    if (m_targetName != targetName)
        LOG(logger, DEBUG, "Target service name updated from %s to %s ", targetName.c_str(),
            m_targetName.c_str());

    const KerberosCCacheHolder cache =
        openCache(context, credential.ccacheName.empty() ? findOwnCCache() : credential.ccacheName);
    m_principalName = ownerOf(context, cache);
    try {
        getServiceTicket(context, cache, target);
        m_session.emplace(cache, m_targetName, protection, style);
        m_session->setAllowableEtypes(getKrb5EncList(std::string(textOf(target->realm))));
    } catch (const KerberosException& e) {
        deny(e);
    }
}

std::string GSSKerberos::initSecurityContext(std::string_view received) {
    GssBuffer token;
    try {
        m_session->proceed(received, token);
    } catch (const KerberosException& e) {
        deny(e);
    }
    if (isEstablished()) auditTrustedPathGranted(m_principalName, m_targetName);
    return std::string(token.view());
}

void GSSKerberos::deny(const ZORVException& reason) const {
    auditTrustedPathDenied(m_principalName, m_targetName, reason.what());
    throw KerberosException(
        VS("initSecurityContext - gss_init_sec_context failed: %s", reason.what()), reason.rc());
}

}  // namespace zorv
