#include "base/binding/controller_walk.h"

#include <krb5.h>
#include <ldap.h>

#include <algorithm>

#include "base/binding/slots.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/kerberos/kdc_servers.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ad");

// These errors mean that the controller's key differs from its account's, which is its own fault.
constexpr krb5_error_code CONTROLLER_FAULTS[] = {KRB5KRB_AP_ERR_MODIFIED, KRB5KRB_AP_ERR_BADKEYVER};
// These errors mean that there is no ticket for this controller, though it may be healthy. Other
// Kerberos errors concern the user, this host or the KDCs, and would recur with every controller.
constexpr krb5_error_code TICKET_ERRORS[] = {KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, KRB5KRB_ERR_GENERIC,
                                             KRB5KDC_ERR_SVC_UNAVAILABLE};

template <class Exception>
bool is(const ZORVException& e) {
    return dynamic_cast<const Exception*>(&e) != nullptr;
}

bool isControllersFault(const ZORVException& e) {
    if (is<KerberosException>(e)) return std::ranges::count(CONTROLLER_FAULTS, e.rc()) > 0;
    return is<LDAPException>(e) && isConnectionFailure(e);
}

// Whether no KDC could be reached. The Kerberos layer has then already tried the realm's KDCs, and
// reported the silent ones.
bool lacksKdc(const ZORVException& e) {
    return (is<BaseException>(e) || is<KerberosException>(e)) && isConnectionFailure(e);
}

bool mayOthersDoBetter(const ZORVException& e) {
    if (is<KerberosException>(e))
        return isControllersFault(e) || std::ranges::count(TICKET_ERRORS, e.rc()) > 0;
    if (is<ConfFileException>(e) || is<FipsNonCompliantException>(e)) return agentExistsSlot()();
    // Strong authentication is the policy of the whole domain.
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
        reportFailure(m_skewed);
        return true;
    } catch (const ZORVException& e) {
        LOG_DIAG(
            logger,
            "connectToServiceInDomain: Failed to connect to %s: %s; tryPreferredServerOnly:%d.",
            hostPortString(server).c_str(), e.what(), m_failover == Failover::no);
        throwIfUserIsWrong(e);
        // Without failover the caller chose the server, so it is not marked dead.
        if (m_failover == Failover::no) throw;
        m_reason = e.what();
        if (lacksKdc(e)) throw LDAPException("reconnect failed: " + m_reason, LDAP_CONNECT_ERROR);
        if (is<KerberosException>(e) && isClockError(e.rc())) {
            m_isOurClockOff = !m_skewed.empty();
            if (m_isOurClockOff) fail();
            m_skewed = server.name;
            m_refusal = std::current_exception();
            return false;
        }
        if (!mayOthersDoBetter(e)) throw;
        if (isControllersFault(e))
            reportFailure(server.name);
        else
            m_hasSparedOne = true;
        if (is<KerberosException>(e) && m_skewed.empty()) m_refusal = std::current_exception();
        return false;
    }
}

bool ControllerWalk::attemptLocated(GetDCFlags flags) {
    return attemptFound([&] { return getDCsForDomain(m_domain, m_service.type, flags); });
}

bool ControllerWalk::attemptFound(const std::function<ServerList()>& search) {
    ServerList servers;
    try {
        servers = search();
    } catch (const TryAgainException& e) {
        // DNS works, but can't tell about this domain, which is therefore unreachable.
        m_reason = e.what();
    } catch (const std::exception& e) {
        LOG_DIAG(logger, "getDCsForDomain %s failed: %s", m_domain.c_str(), e.what());
        m_searchFailure = std::current_exception();
    }
    return std::any_of(servers.begin(), servers.end(),
                       [this](const ServerEntry& server) { return attempt(server); });
}

bool ControllerWalk::attemptOthers() {
    if (!m_skewed.empty())
        return attemptFound([this] {
            return getOtherDC(m_domain, m_service.type, {m_tried.begin(), m_tried.end()});
        });
    return m_hasSparedOne && attemptLocated(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE);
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
