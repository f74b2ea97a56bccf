#include "base/binding/controller_walk.h"

#include <krb5.h>
#include <ldap.h>

#include <algorithm>

#include "base/binding/slots.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ad");

// What Kerberos says is about the user or about this host, which is the same everywhere, except for
// these.
constexpr krb5_error_code CONTROLLER_ERRORS[] = {
    KRB5_KDC_UNREACH,
    KRB5_REALM_CANT_RESOLVE,
    KRB5KRB_ERR_GENERIC,
    KRB5KDC_ERR_SVC_UNAVAILABLE,
    // Its own account is unknown, or has another password than it thinks.
    KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN,
    KRB5KRB_AP_ERR_MODIFIED,
    KRB5KRB_AP_ERR_BADKEYVER,
};

template <class Exception>
bool is(const ZORVException& e) {
    return dynamic_cast<const Exception*>(&e) != nullptr;
}

bool mayOthersDoBetter(const ZORVException& e) {
    if (is<KerberosException>(e)) return std::ranges::count(CONTROLLER_ERRORS, e.rc()) > 0;
    if (is<ConfFileException>(e) || is<FipsNonCompliantException>(e)) return agentExistsSlot()();
    // That is the domain's policy.
    return !(is<LDAPException>(e) && e.rc() == LDAP_STRONG_AUTH_REQUIRED);
}

void throwIfUserIsWrong(const ZORVException& e) {
    if (!is<KerberosException>(e)) return;
    if (e.rc() == KRB5KDC_ERR_PREAUTH_FAILED)
        throw BaseException("bad password", result::INVALID_PASSWORD);
    if (e.rc() == KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN || e.rc() == KRB5KRB_AP_ERR_BAD_INTEGRITY)
        throw BaseException("unknown user", result::INVALID_USER);
}

}  // namespace

ControllerWalk::ControllerWalk(std::string domain, const Service& service, Connect connect,
                               Failover failover)
    : m_domain(std::move(domain)),
      m_service(service),
      m_connect(std::move(connect)),
      m_failover(failover) {}

bool ControllerWalk::attempt(const ServerEntry& server) {
    if (!m_tried.insert(server.name).second) return false;
    try {
        m_connect(server);
        reportSuccess(server.name);
        return true;
    } catch (const ZORVException& e) {
        LOG_DIAG(
            logger,
            "connectToServiceInDomain: Failed to connect to %s: %s; tryPreferredServerOnly:%d.",
            hostPortString(server).c_str(), e.what(), m_failover == Failover::no);
        throwIfUserIsWrong(e);
        // Who names the only one to try may have named the wrong one: that is no failure.
        if (m_failover == Failover::no || !mayOthersDoBetter(e)) throw;
        reportFailure(server.name);
        const bool isRefusal = is<KerberosException>(e) && e.rc() != KRB5_KDC_UNREACH &&
                               e.rc() != KRB5_REALM_CANT_RESOLVE;
        if (isRefusal) m_refusal = std::current_exception();
        m_reason = e.what();
        return false;
    }
}

bool ControllerWalk::attemptLocated(GetDCFlags flags) {
    ServerList servers;
    try {
        servers = getDCsForDomain(m_domain, m_service.type, flags);
    } catch (const std::exception& e) {
        LOG_DIAG(logger, "getDCsForDomain %s failed: %s", m_domain.c_str(), e.what());
        m_searchFailure = std::current_exception();
    }
    return std::any_of(servers.begin(), servers.end(),
                       [this](const ServerEntry& server) { return attempt(server); });
}

void ControllerWalk::fail() const {
    if (m_refusal) std::rethrow_exception(m_refusal);
    if (!m_reason.empty()) throw LDAPException("reconnect failed: " + m_reason, LDAP_CONNECT_ERROR);
    if (m_searchFailure) std::rethrow_exception(m_searchFailure);
    throw LDAPException(VS("Cannot resolve %s service providers for '%s'. Check DNS.",
                           m_service.label, m_domain.c_str()),
                        LDAP_CONNECT_ERROR);
}

}  // namespace zorv
