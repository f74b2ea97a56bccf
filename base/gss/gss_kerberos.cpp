/*
 * Logs on to a service as a Kerberos client and reports the outcome to the audit trail. The
 * constructor settles the target name, the cache and the principal in that order, then opens the
 * cache with a service ticket and builds the session on it. After that, the caller passes the
 * service's tokens to `initSecurityContext` until the session is established. Kerberos failures
 * while getting the ticket or during the handshake go through `deny`, which needs both names;
 * earlier ones are thrown without an audit entry.
 */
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

std::string cacheNameOf(krb5_context context, const GSSCredential& credential) {
    const std::string name =
        credential.ccacheName.empty() ? findOwnCCache() : credential.ccacheName;
    // With no usable cache found, the Kerberos library's default name is the last resort.
    if (name.empty()) return krb5_cc_default_name(context);
    LOG(logger, TRACE, "Acquire non-default credentials (ccacheName=%s).", name.c_str());
    return name;
}

std::string ownerOf(krb5_context context, const std::string& cacheName,
                    const std::string& otherwise) {
    std::string owner;
    try {
        owner = GetUPN(context, cacheName);
    } catch (const KerberosException& e) {
        throw GSSCredException(
            "GSSCredential::acquireCred- krb5_cc_resolve() failed - ccname=" + cacheName, e.rc());
    }
    if (owner.empty() && otherwise.empty())
        throw GSSCredException(
            "GSSCredential::acquireCred - unable to get principal for given ccache ",
            KRB5_FCC_NOFILE);
    // The principal found in the cache wins; the caller's counts only when the cache yields none.
    return owner.empty() ? otherwise : owner;
}

}  // namespace

std::string findOwnCCache() { return findUserCCache(KerberosContext(), getuid(), true); }

GSSKerberos::GSSKerberos(const std::string& targetName, const GSSCredential& credential,
                         Protection protection, GssStyle style) {
    // Must be set before the cache is opened below, where a missing TGT may call for it.
    m_context.setGicCallback(credential.gicCallback);
    const KerberosPrincipal target = parsePrincipal(m_context, targetName);
    // Writing the parsed name back adds the realm: host/a becomes host/a@REALM, with the default
    // realm.
    m_targetName = unparsePrincipal(m_context, target);
    if (m_targetName != targetName)
        LOG(logger, DEBUG, "Target service name updated from %s to %s ", targetName.c_str(),
            m_targetName.c_str());

    const std::string cacheName = cacheNameOf(m_context, credential);
    m_principalName = ownerOf(m_context, cacheName, credential.owner);
    try {
        m_cache = openWithServiceTicket(m_context, cacheName, target, m_principalName);
        m_session.emplace(*m_cache, m_targetName, protection, style);
        // The realm of the service, not that of the user, selects the encryption types.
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
    // Still false while another answer is awaited, so a longer handshake adds no entry for its
    // earlier steps.
    if (isEstablished()) auditTrustedPathGranted(m_principalName, m_targetName);
    return std::string(token.view());
}

void GSSKerberos::deny(const ZORVException& reason) const {
    auditTrustedPathDenied(m_principalName, m_targetName, reason.what());
    // The original code is passed on, so callers can still tell the causes apart.
    throw KerberosException(
        VS("initSecurityContext - gss_init_sec_context failed: %s", reason.what()), reason.rc());
}

}  // namespace zorv
