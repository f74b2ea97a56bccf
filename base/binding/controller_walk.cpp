#include "base/binding/controller_walk.h"

#include <krb5.h>
#include <ldap.h>

#include <algorithm>

#include "base/binding/slots.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ad");

// What a failed attempt says about the next one.
enum class Verdict {
    tryOthers,
    badPassword,
    // A new account isn't known everywhere yet.
    unknownUser,
    // Every controller would say the same: it is about the user, this host or the domain's policy.
    hopeless,
};

constexpr struct {
    krb5_error_code code;
    Verdict verdict;
} KERBEROS_VERDICTS[] = {
    {KRB5KDC_ERR_PREAUTH_FAILED, Verdict::badPassword},
    {KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN, Verdict::unknownUser},
    {KRB5KRB_AP_ERR_BAD_INTEGRITY, Verdict::unknownUser},
    {KRB5KDC_ERR_CLIENT_REVOKED, Verdict::hopeless},
    {KRB5KDC_ERR_CLIENT_NOTYET, Verdict::hopeless},
    {KRB5KDC_ERR_KEY_EXP, Verdict::hopeless},
    {KRB5KDC_ERR_TGT_REVOKED, Verdict::hopeless},
    {KRB5KRB_AP_ERR_TKT_EXPIRED, Verdict::hopeless},
    {KRB5KRB_AP_ERR_SKEW, Verdict::hopeless},
    {KRB5_FCC_NOFILE, Verdict::hopeless},
};

template <class Exception>
bool is(const ZORVException& e) {
    return dynamic_cast<const Exception*>(&e) != nullptr;
}

Verdict verdictOf(const ZORVException& e) {
    if (is<KerberosException>(e))
        for (const auto& [code, verdict] : KERBEROS_VERDICTS)
            if (e.rc() == code) return verdict;
    const bool isPolicy = is<LDAPException>(e) && e.rc() == LDAP_STRONG_AUTH_REQUIRED;
    const bool isConfiguration = is<ConfFileException>(e) || is<FipsNonCompliantException>(e);
    return isPolicy || (isConfiguration && !agentExistsSlot()()) ? Verdict::hopeless
                                                                 : Verdict::tryOthers;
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
        switch (verdictOf(e)) {
            case Verdict::badPassword:
                throw BaseException("bad password", 1030);
            case Verdict::hopeless:
                throw;
            case Verdict::unknownUser:
                m_isUserUnknown = true;
                return false;
            case Verdict::tryOthers:
                break;
        }
        reportFailure(server.name);
        if (m_failover == Failover::no) throw;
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
    if (m_isUserUnknown) throw BaseException("unknown user", 1001);
    if (m_refusal) std::rethrow_exception(m_refusal);
    if (!m_reason.empty()) throw LDAPException("reconnect failed: " + m_reason, LDAP_CONNECT_ERROR);
    if (m_searchFailure) std::rethrow_exception(m_searchFailure);
    throw LDAPException(VS("Cannot resolve %s service providers for '%s'. Check DNS.",
                           m_service.label, m_domain.c_str()),
                        LDAP_CONNECT_ERROR);
}

}  // namespace zorv
