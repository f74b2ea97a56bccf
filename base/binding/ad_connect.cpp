// How ADBinding chooses a controller and binds to it.

#include <ldap.h>

#include <atomic>

#include "base/audit/trusted_path.h"
#include "base/binding/ad_binding.h"
#include "base/binding/controller_walk.h"
#include "base/binding/gssapi_logon.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/logon.h"
#include "base/ldap/ldap_connection.h"
#include "base/locate/dc_info.h"
#include "base/locate/slots.h"
#include "base/system/connectutil.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ad");

// Tells a controller that was only busy with one search from one that is gone, faster than a new
// connection would. A silent controller counts as dead until it is sniffed again.
bool answersPing(const std::string& server, const std::string& domain) {
    constexpr std::chrono::seconds PATIENCE{2};
    try {
        return SniffDC(server, domain, PATIENCE, Deadline::never(), ServiceType::ldap)->up;
    } catch (const ZORVException&) {
        // A failed look-up counts as no answer, so that `connectToDomain` goes on to other
        // controllers instead of failing here.
        return false;
    }
}

}  // namespace

void ADBinding::connect(const std::string& server, const std::string& site, Failover failover) {
    const Lock hold(m_mutex);
    disconnect();
    if (!server.empty()) {
        setServer(lower(server));
        m_standing = Standing::good;
    }
    if (!site.empty()) {
        State next = state();
        next.site = site;
        setState(next);
    }
    const Clock::Monotonic start = monotonicNow();
    try {
        connectToDomain(server.empty() ? Failover::yes : failover);
    } catch (...) {
        // The failure may have come after the connection was opened but before the bind was done.
        // `ensureConnection` would take such a connection for a working one.
        disconnect();
        throw;
    }
    m_standing = Standing::good;
    LOG(logger, DEBUG, "Connected to domain:%s server:%s in %f secs", getDomain().c_str(),
        getServer().c_str(), std::chrono::duration<double>(monotonicNow() - start).count());
}

void ADBinding::disconnect() {
    const Lock hold(m_mutex);
    // Only the address is cleared. The domain stays, so the next connect looks for a controller of
    // the same one.
    State next = state();
    next.peerAddress.clear();
    setState(next);
    LDAPBinding::disconnect();
}

const Service& ADBinding::service() const {
    return serviceOf(m_globalCatalog ? ServiceType::gc : ServiceType::ldap);
}

void ADBinding::connectToDomain(Failover failover) {
    const std::string domain = getDomain();
    // Copied now, because each controller that `connectToServer` accepts becomes the binding's
    // server.
    const std::string preferred = getServer();
    LOG_DIAG(logger, "Attempting connection to %s '%s', server '%s', site '%s'",
             m_globalCatalog ? "GC in forest" : "domain", domain.c_str(), preferred.c_str(),
             getSite().c_str());

    ControllerWalk walk(
        domain, service(), [this](const ServerEntry& server) { connectAndAuthenticate(server); },
        failover);
    const auto attemptPreferred = [&] {
        return !preferred.empty() && walk.attempt({preferred, service().port});
    };
    // A controller that doesn't answer is demoted to failed, which skips the first attempt below
    // and leaves it for last.
    if (m_standing == Standing::timedOut && !answersPing(preferred, domain))
        m_standing = Standing::failed;
    try {
        if (m_standing != Standing::failed && attemptPreferred()) return;
        if (failover == Failover::no) walk.fail();
        if (!walk.skewedController().empty() && monotonicNow() < m_nextTimeCheck) walk.fail();
        // A controller that has failed counts as dead for a while. When there is no other one, the
        // dead ones are asked again.
        if (walk.attemptLocated(GETDC_FLAGS_NONE) ||
            walk.attemptLocated(GETDC_FLAGS_DONT_READ_CACHE) || walk.attemptOthers() ||
            attemptPreferred())
            return;
        walk.fail();
    } catch (...) {
        // Another one, perhaps far away, was only tried to learn whose clock is wrong. While ours
        // is, not every look-up should do that.
        if (!walk.skewedController().empty()) setServer(lower(walk.skewedController()));
        // If this happens at second 100, a connect at second 130 gives up once a controller finds
        // the clocks to differ, and one at second 165 compares with others again.
        if (walk.isOurClockOff()) m_nextTimeCheck = monotonicNow() + std::chrono::minutes(1);
        throw;
    }
}

void ADBinding::connectAndAuthenticate(const ServerEntry& server) {
    // The realm is the controller's own domain, not the binding's: a global catalog of the forest
    // EXAMPLE.COM may be a controller of CORP.EXAMPLE.COM, and its service principal belongs to
    // that realm. This step must come first, as it also sets the server name and the functional
    // level that the next two steps read.
    const std::string realm = connectToServer(server);
    kerbAuthenticate(realm);
    const bool isMixed = isWin2000DomainLevel() && readMixedMode();
    // One flag for the whole process, set only when a mixed domain is found, so the message
    // appears once even with several such domains.
    static std::atomic_flag& isLogged = *new std::atomic_flag;
    if (isMixed && !isLogged.test_and_set())
        LOG(logger, INFO, "Domain %s running in NT mixed mode.  Performance may be degraded",
            getDomain().c_str());
    State next = state();
    next.ntMixedDomain = isMixed;
    next.connectTime = wallSeconds();
    setState(next);
}

bool ADBinding::readMixedMode() {
    try {
        // `ADBinding::fetch` would go through `run`, which could start another connect inside this
        // one.
        return LDAPBinding::fetch({.dn = m_defaultNamingContext, .attributes = {"nTMixedDomain"}})
            .getInt("nTMixedDomain", 0);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Error accessing root naming context for mmixed mode check: %s",
            e.what());
        return false;
    }
}

std::string ADBinding::connectToServer(const ServerEntry& server) {
    LOG(logger, DEBUG, "Connecting to %s", hostPortString(server).c_str());
    const uint16_t port = server.port ? server.port : service().port;
    const ADObject rootDse = fetchRootDse(whereToFind(server.name) + ":" + std::to_string(port));

    m_defaultNamingContext = rootDse.getString("defaultNamingContext");
    const std::string found = DN::domainFromDN(m_defaultNamingContext);
    const std::string domain = getDomain();
    // A global catalog is exempt, because its domain is the forest's name. An empty domain accepts
    // any controller.
    if (!m_globalCatalog && !domain.empty() && domain != found)
        throw BadDataException(VS("Connected to wrong domain. Expected %s, connected to %s",
                                  domain.c_str(), found.c_str()),
                               0);
    setControls();
    // Set after the check above, so that a controller of the wrong domain doesn't become the
    // binding's server.
    setServer(lower(server.name));
    int socket = -1;
    ldap_get_option(connection("connect").handle(), LDAP_OPT_DESC, &socket);
    State next = state();
    // The first controller settles a domain that was left open, and later connects of a domain
    // binding are held to it.
    if (domain.empty()) next.domain = found;
    if (const std::string root = rootDse.getString("rootDomainNamingContext"); DN::isDN(root))
        next.forest = DN::domainFromDN(root);
    // Windows 2000 controllers lack these attributes, hence the default 0. It differs from -1,
    // which stands for no connect so far.
    next.dcFunctionality = rootDse.getInt("domainControllerFunctionality", 0);
    next.domainFunctionality = rootDse.getInt("domainFunctionality", 0);
    next.forestFunctionality = rootDse.getInt("forestFunctionality", 0);
    next.peerAddress = getPeerName(socket);
    setState(next);
    LOG(logger, DEBUG, "Connected root=%s, domain=%s functionality=%d",
        m_defaultNamingContext.c_str(), getDomain().c_str(), getDomainFunctionality());
    LOG(logger, DEBUG, "Address of %s is %s", server.name.c_str(), getPeerAddress().c_str());
    return found;
}

ADObject ADBinding::fetchRootDse(const std::string& target) {
    const auto open = [&] {
        LDAPBinding::connect(
            target, Transport::tcp,
            Deadline::after(fromSeconds(Props().getTime(PN::QUORAD_LDAP_SOCKET_TIMEOUT, 's',
                                                        defaults::QUORAD_LDAP_SOCKET_TIMEOUT))));
    };
    open();
    try {
        return LDAPBinding::fetch({});
    } catch (const LDAPException& e) {
        LOG(logger, INFO, "ConnectToServer: fetch(\"\") from %s failed (Reason: %s)",
            target.c_str(), e.what());
        if (e.rc() != LDAP_SERVER_DOWN && e.rc() != LDAP_TIMEOUT) throw;
        if (isShuttingDownSlot()()) throw;
        // Held until the function returns, so it covers the reopening as well as the second fetch.
        const ExtendedTimeoutLock extended(*this);
        LOG(logger, DEBUG, "Retrying fetch(\"\") after failure: %s", e.what());
        if (!isConnected()) open();
        return LDAPBinding::fetch({});
    }
}

void ADBinding::setControls() {
    char extendedDNs[] = "1.2.840.113556.1.4.529";
    char descriptors[] = "1.2.840.113556.1.4.801";
    // The BER encoding of SEQUENCE { INTEGER flags }.
    char flags[] = {0x30, 3, 2, 1, static_cast<char>(getSDFlags())};
    // The last field makes this control critical: a server that doesn't support it must refuse the
    // request, whereas it may ignore the second one.
    LDAPControl first{extendedDNs, {0, nullptr}, 1};
    LDAPControl second{descriptors, {sizeof flags, flags}, 0};
    LDAPControl* controls[] = {&first, &second, nullptr};
    // The library copies the controls, so the local arrays may go out of scope afterwards.
    const int result =
        ldap_set_option(connection("set controls").handle(), LDAP_OPT_SERVER_CONTROLS, controls);
    if (result != LDAP_OPT_SUCCESS) throw LDAPException("set SD flag", result);
}

void ADBinding::makeSDFlagsControl(SDFlags flags) {
    const Lock hold(m_mutex);
    m_sdFlags = flags;
    if (isConnected()) setControls();
}

void ADBinding::kerbAuthenticate(const std::string& realm) {
    // The callback is set on a clone, because other bindings may share the context.
    KerberosContext context = m_credentials.context->clone();
    Renewal tickets = renewal();
    context.setGicCallback(tickets.callback);
    const std::string service = "ldap/" + getServer() + "@" + realm;
    // Read early so that a refusal can be audited with a name. It may be empty, and is then read
    // again once there are tickets.
    std::string user = GetUPN(context, getCCacheName());
    const auto refuse = [&](const char* kind, const ZORVException& e) {
        auditTrustedPathDenied(user, service, e.what());
        return VS("SASL bind to %s - GSSAPI Mechanism with %s error \"%s\"", service.c_str(), kind,
                  e.what());
    };
    LOG(logger, DEBUG, "Performing LDAP binding with GSSAPI mechanisms to server - %s",
        getServer().c_str());
    try {
        // If this throws, as for a wrong password, `setRenewal` isn't reached and the callback is
        // kept for the next attempt.
        const OpenCCache cache = openWithServiceTicket(
            context, getCCacheName(), parsePrincipal(context, service), tickets.owner);
        if (user.empty()) user = GetUPN(context, getCCacheName());
        tickets.owner = user;
        if (tickets.isForgotten) tickets.callback = {};
        // Stored before the bind, so that a refusal by the server doesn't bring back a password
        // callback that has done its work.
        setRenewal(std::move(tickets));
        logonWithGssapi(connection("ldap_sasl_bind"), cache, service, configuredSecurityLayer(),
                        getTimeout());
    } catch (const KerberosException& e) {
        throw KerberosException(refuse("Kerberos", e), e.rc());
    } catch (const LDAPException& e) {
        // The text gains the service name, but the type and the code stay, because `run` and other
        // callers judge the failure by them.
        throw LDAPException(refuse("LDAP", e), e.rc());
    } catch (const ZORVException& e) {
        // Called just for the audit record. The exception goes on unchanged, so the caller still
        // sees codes such as INVALID_PASSWORD.
        refuse("other", e);
        throw;
    }
    auditTrustedPathGranted(user, service);
}

}  // namespace zorv
