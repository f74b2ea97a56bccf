/*
 * Wraps an ADBinding so that operations connect when needed, are repeated once after some
 * failures, and fail at once while the directory is known to be unreachable. Most operations pass
 * through run, which calls attempt, which in turn calls ensureConnected and then works on the held
 * binding under m_opLock. A closed connection is opened again by the next operation, whereas
 * disconnected mode lasts until connect succeeds or disconnect resets it. m_opLock is taken again
 * by methods that already hold it, so it must be recursive; m_bindingLock is held only briefly,
 * for the binding pointer, the callback and the times that steer failover and idling.
 */
#include "base/directory/healing_binding.h"

#include <ldap.h>

#include "base/directory/outages.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/kdc_servers.h"
#include "base/ldap/errors.h"
#include "base/ldap/names.h"
#include "base/ldap/paged_search.h"
#include "base/locate/network_state.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.healing");

constexpr int64_t DEFAULT_IDLE_MINUTES = 5;

// A key with the domain appended, as in "<key>.example.com", wins over the general key. With
// neither set the delay is 0, which means that failover needn't wait.
std::chrono::seconds failoverDelayOf(const std::string& domain) {
    std::string key = PN::QUORAD_BINDING_DC_FAILOVER_DELAY + ("." + domain);
    if (!Props().keyExists(key)) key = PN::QUORAD_BINDING_DC_FAILOVER_DELAY;
    return std::chrono::seconds(Props().getTime(key, 'm', 0));
}

// Kerberos errors are about this host's tickets, and the next operation may have better ones.
bool leadsIntoDisconnectedMode(const std::exception& connectError) {
    // Only a Kerberos error that is not also a connection failure leaves the mode as it is.
    return isConnectionFailure(connectError) ||
           !dynamic_cast<const KerberosException*>(&connectError);
}

// The object as it is in the directory now; null when there is none.
ADObject lookAt(ADBinding& binding, const std::string& dn) {
    try {
        // In LDAP the attribute "1.1" asks for no attributes; existence and identity are enough
        // here.
        return binding.fetch({.dn = dn, .attributes = {"1.1"}});
    } catch (const LDAPNoSuchObjectException&) {
        return nullptr;
    }
}

// When the caller's object has a GUID, it must match, so that another object at the same DN isn't
// taken for the renamed or moved one. Without a GUID the DN alone decides.
bool isAt(ADBinding& binding, const ADObject& object, const std::string& dn) {
    const ADObject found = lookAt(binding, dn);
    return !found.isNull() && (object.guid().isNull() || found.guid() == object.guid());
}

}  // namespace

bool isRetryableLdapFailure(const std::exception& error) {
    const auto* failure = dynamic_cast<const LDAPException*>(&error);
    return failure && (failure->rc() == LDAP_SERVER_DOWN || failure->rc() == LDAP_TIMEOUT);
}

// "CN=Joe,OU=Staff,DC=x" with the new name "Ann" gives "CN=Ann,OU=Staff,DC=x". A name with a "="
// is taken to bring its own type, so "OU=Ann" gets no "CN=".
std::string dnAfterRename(const ADObject& object, const std::string& newName) {
    const bool hasType = newName.find('=') != newName.npos;
    return (hasType ? "" : "CN=") + newName + "," + DN::parent(object.dn());
}

// "CN=Joe,OU=Staff,DC=x" moved to "OU=Old,DC=x" gives "CN=Joe,OU=Old,DC=x".
std::string dnAfterMove(const ADObject& object, const std::string& newParent) {
    return firstRDN(object.dn()) + "," + newParent;
}

// Members are initialised in the order of their declaration, so m_isGlobalCatalog must be declared
// before m_binding, whose initialiser moves the parameter away.
ADHealingBinding::ADHealingBinding(std::shared_ptr<ADBinding> binding)
    : m_isGlobalCatalog(binding->getFlags()),
      m_idleTime(Props().getTime(PN::QUORAD_BINDING_IDLE_TIME, 'm', DEFAULT_IDLE_MINUTES)),
      m_binding(std::move(binding)) {}

ADHealingBinding::ADHealingBinding(const ADTarget& target, const std::string& ccacheName,
                                   KerberosContextPtr context)
    : ADHealingBinding(std::make_shared<ADBinding>(target, ccacheName, std::move(context))) {
    LOG(logger, DEBUG, "creating new binding %s%s", target.server.c_str(), gcSuffix());
}

// The clone keeps the server, site and catalog flag of the other binding, but starts with a state,
// times and locks of its own.
ADHealingBinding::ADHealingBinding(const std::string& domain, const ADHealingBinding& other)
    : ADHealingBinding(std::make_shared<ADBinding>(
          ADTarget{domain, other.getFlags(), other.getServer(), other.getSite()}, *other.held())) {
    LOG(logger, DEBUG, "creating cloned binding to %s:%s%s", domain.c_str(),
        m_binding->getServer().c_str(), gcSuffix());
}

// Returns a copy of the pointer, so the caller's binding stays alive even if replaceHeld swaps in
// another one meanwhile.
std::shared_ptr<ADBinding> ADHealingBinding::held() const {
    const std::lock_guard hold(m_bindingLock);
    return m_binding;
}

// Global catalog bindings share one outage name whatever their domain; others use the domain, as
// in "EXAMPLE.COM".
std::string ADHealingBinding::outageName() const {
    return m_isGlobalCatalog ? GLOBAL_CATALOG : upper(getDomain());
}

std::string ADHealingBinding::getServer() const { return held()->getServer(); }
std::string ADHealingBinding::getDomain() const { return held()->getDomain(); }
std::string ADHealingBinding::getSite() const { return held()->getSite(); }
std::string ADHealingBinding::getCCacheName() const { return held()->getCCacheName(); }
KerberosContextPtr ADHealingBinding::getKerberosContext() const {
    return held()->getKerberosContext();
}
std::string ADHealingBinding::getServerAddress() const { return held()->getPeerAddress(); }
time_t ADHealingBinding::getConnectTime() const { return held()->getConnectTime(); }
int ADHealingBinding::getDomainFunctionality() const { return held()->getDomainFunctionality(); }
bool ADHealingBinding::isBaseDomainLevel() const { return held()->isWin2000DomainLevel(); }
bool ADHealingBinding::isMixedDomain() const { return held()->isNTMixedDomain(); }

// A use also ends a run of failures, so the next failure starts a new failover delay.
void ADHealingBinding::noteUse() {
    const std::lock_guard hold(m_bindingLock);
    m_lastUse = monotonicNow();
    m_firstFailure.reset();
}

void ADHealingBinding::noteFailure() {
    const std::lock_guard hold(m_bindingLock);
    // Only the first failure of a run counts. With a delay of 120 seconds and failures at 100 and
    // 160, failover is allowed after 220, not after 280.
    if (!m_firstFailure) m_firstFailure = monotonicNow();
}

// Records that the connection is closed, without ending a disconnected mode that another thread may
// just have begun.
void ADHealingBinding::noteClosed() {
    // The exchange needs a variable because it writes the state it found back into it on a
    // mismatch.
    State connected = State::connected;
    m_state.compare_exchange_strong(connected, State::closed);
}

void ADHealingBinding::forgetTimes() {
    const std::lock_guard hold(m_bindingLock);
    m_lastUse.reset();
    m_firstFailure.reset();
}

// Another domain's outage doesn't keep a caller from using what our own domain has answered.
void ADHealingBinding::countDisconnect() const {
    if (!m_isGlobalCatalog && isOwnDomain(getDomain())) ++threadWork().disconnectCount;
}

// Decides whether a connect may go to another server than the current one. Without a configured
// delay it always may.
bool ADHealingBinding::allowDCFailover() const {
    const std::string domain = getDomain();
    const std::chrono::seconds delay = failoverDelayOf(domain);
    if (delay.count() <= 0) {
        LOG(logger, DEBUG, "No failover delay, DC failover allowed now");
        return true;
    }
    // The times are copied so that the lock is free again before getServer, which takes it too.
    std::unique_lock held(m_bindingLock);
    const Time lastUse = m_lastUse, firstFailure = m_firstFailure;
    held.unlock();

    // After a failure at 1000 with a delay of 120 seconds, failover is refused up to 1120. Without
    // a failure, one recorded use is enough. A binding with neither is held to its preferred
    // server for now.
    if (firstFailure ? monotonicNow() > *firstFailure + delay : lastUse.has_value()) {
        LOG(logger, DEBUG, "Failover delay passed, DC failover allowed now");
        return true;
    }
    if (firstFailure)
        LOG(logger, DEBUG,
            "Binding (current server(GC=%d) '%s') to domain '%s' will attempt to failover in %lds.",
            m_isGlobalCatalog, getServer().c_str(), domain.c_str(),
            std::chrono::ceil<std::chrono::seconds>(*firstFailure + delay - monotonicNow())
                .count());
    else
        LOG(logger, DEBUG,
            "Binding (preferred server(GC=%d) '%s') to domain '%s', force to used this server only "
            "in first connect attempt, until we know its connection state.",
            m_isGlobalCatalog, getServer().c_str(), domain.c_str());
    return false;
}

// The caller must hold m_opLock. A failure leaves the state closed, or disconnected if it was so
// before, and is passed on after connectFailed has seen it.
void ADHealingBinding::connectLocked(const std::string& server, const std::string& site) {
    noteClosed();
    try {
        if (allowDCFailover())
            held()->connect(server, site);
        else
            held()->connect(server.empty() ? getServer() : server, site, Failover::no);
    } catch (const std::exception& error) {
        connectFailed(error);
        throw;
    }
    noteUse();
    m_state = State::connected;
    m_everConnected = true;
    LOG(logger, DEBUG, "reset %s%s disconnect state to connected", getDomain().c_str(), gcSuffix());
}

void ADHealingBinding::connect(const std::string& server, const std::string& site) {
    // Read before connecting, because success changes the state. Unlike ensureConnected, this
    // method doesn't refuse to work in disconnected mode, which is how tryReconnect gets out of
    // it. Both hooks run without the lock that this method takes.
    const bool wasDisconnected = !isAvailable();
    beforeConnect();
    {
        const Lock hold(m_opLock);
        connectLocked(server, site);
    }
    if (wasDisconnected) afterReconnect();
}

void ADHealingBinding::ensureConnected() {
    // In disconnected mode this throws at once, so that callers don't each wait for a server that
    // doesn't answer.
    unexpectedDisconnectCheck();
    if (isConnected()) return;
    // The lock is still held in the handler, so that waiting threads see disconnected mode and
    // don't each try to connect.
    std::optional<Lock> hold;
    try {
        beforeConnect();
        hold.emplace(m_opLock);
        // Another thread may have connected, or begun disconnected mode, while this one waited for
        // the lock, so both are checked again.
        unexpectedDisconnectCheck();
        if (!isConnected()) connectLocked({}, {});
    } catch (const std::exception& error) {
        warnIfClocksDiffer(error);
        // If the exception came from the check above, disconnected mode has begun already and
        // isn't entered twice.
        if (isAvailable() && leadsIntoDisconnectedMode(error)) unexpectedDisconnect(error.what());
        throw;
    }
}

// Every look-up may end here, so it warns at most once a minute.
void ADHealingBinding::warnIfClocksDiffer(const std::exception& connectError) {
    const auto* failure = dynamic_cast<const KerberosException*>(&connectError);
    if (!failure || !isClockError(failure->rc())) return;
    const Clock::Monotonic now = monotonicNow();
    if (now < m_nextClockWarning.load()) return;
    m_nextClockWarning = now + std::chrono::minutes(1);
    LOG(logger, WARN,
        "Cannot read the directory: clock skew too great between this machine and the current "
        "%s(%s). Please enable NTP or synchronize this system's time to the domain controller.",
        m_isGlobalCatalog ? "GC" : "DC", getServer().c_str());
}

// Errors are logged and not thrown. True doesn't prove that there is a connection: a mere ticket
// error leaves the binding available.
bool ADHealingBinding::checkConnection() {
    try {
        if (!hasConnected()) ensureConnected();
    } catch (const std::exception& error) {
        LOG(logger, DEBUG, "Cannot connect to %s%s: %s", getDomain().c_str(), gcSuffix(),
            error.what());
    }
    return isAvailable();
}

// Acts only in disconnected mode. If connecting fails, that mode remains, because noteClosed
// changes nothing but a connected state, and a later call can try again.
void ADHealingBinding::tryReconnect(const std::string& server, const std::string& site) {
    if (isAvailable()) return;
    LOG(logger, DEBUG, "trying unexpected disconnect reconnect %s%s", getServer().c_str(),
        gcSuffix());
    try {
        connect(server, site);
        LOG(logger, INFO, "Reconnected to %s%s.  Running in connected mode.", getServer().c_str(),
            gcSuffix());
    } catch (const KerberosException& error) {
        if (isClockError(error.rc()))
            LOG(logger, WARN,
                "ADHealingBinding tryReconnect failed: clock skew too great between this machine "
                "and the current DC(%s). Please enable NTP or synchronize this system's time to "
                "the "
                "domain controller.",
                getServer().c_str());
        else
            LOG(logger, DEBUG,
                "ADHealingBinding tryReconnect failed: Caught kerberos exception: %s, rc: %d",
                error.what(), error.rc());
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "unexpected disconnect reconnect %s%s failed: %s", getServer().c_str(),
            gcSuffix(), error.what());
    }
}

// Sets the state whatever it was before. The callers hold m_opLock, so no operation is using the
// connection when it is cut.
void ADHealingBinding::close(State next) {
    held()->disconnect();
    m_state = next;
}

// Also ends disconnected mode, so the next operation connects again. Since the times are
// forgotten, a binding with a failover delay then keeps to its current server on the first
// attempt.
void ADHealingBinding::disconnect() {
    const Lock hold(m_opLock);
    close(State::closed);
    forgetTimes();
}

void ADHealingBinding::unexpectedDisconnect(std::string_view reason) {
    countDisconnect();
    noteFailure();
    // The state changes before the lock is taken, so that no further operation queues behind one
    // that hangs.
    if (m_state.exchange(State::disconnected) == State::disconnected) return;
    const std::string server = getServer();
    LOG(logger, INFO, "Lost connection to %s%s. Running in disconnected mode: %s",
        (server.empty() ? getDomain() : server).c_str(), gcSuffix(), std::string(reason).c_str());
    const Lock hold(m_opLock);
    // The state is set once more, since a connect that held the lock until now may have set it to
    // connected.
    close(State::disconnected);
}

// The error has the code LDAP_SERVER_DOWN, so it looks to callers like a real loss of the
// connection, and it names the outage it belongs to.
void ADHealingBinding::unexpectedDisconnectCheck() const {
    if (isAvailable()) return;
    countDisconnect();
    LDAPException error(VS("Last error was unexpected disconnect %s%s; deferring reconnect.",
                           getServer().c_str(), gcSuffix()),
                        LDAP_SERVER_DOWN);
    error.setDomain(outageName());
    throw error;
}

void ADHealingBinding::age() {
    // A connection that is in use is not idle.
    if (!m_opLock.tryLock()) return;
    // Adopts the lock that tryLock took and keeps it to the end, so no operation can start between
    // the idle check and the closing.
    const std::lock_guard hold(m_opLock, std::adopt_lock);
    std::unique_lock held(m_bindingLock);
    // A binding without a recorded use counts as idle. With an idle time of 300 seconds and a last
    // use at 1000, it is closed once the clock is past 1300.
    const bool isIdle = !m_lastUse || monotonicNow() - *m_lastUse > m_idleTime;
    held.unlock();
    if (!isConnected() || !isIdle) return;
    LOG(logger, DEBUG, "Binding '%s%s' idle for %ld seconds - closing", getServer().c_str(),
        gcSuffix(), m_idleTime.count());
    disconnect();
}

void ADHealingBinding::setGicCallback(GicCallbackFn callback) {
    // Set on the current binding and also remembered, so that replaceHeld can hand it to each
    // later one.
    held()->setGicCallback(callback);
    const std::lock_guard hold(m_bindingLock);
    m_gicCallback = std::move(callback);
}

void ADHealingBinding::setServer(const std::string& name) { held()->setServer(lower(name)); }

void ADHealingBinding::replaceHeld(std::shared_ptr<ADBinding> binding) {
    std::unique_lock held(m_bindingLock);
    const GicCallbackFn callback = m_gicCallback;
    held.unlock();
    // Done without the lock, and before the swap, so that other threads don't get the new binding
    // without its callback.
    if (callback) binding->setGicCallback(callback);
    held.lock();
    // After the swap the parameter has the old binding. It is destroyed after the lock, so an
    // ADBinding that ends here doesn't do so under m_bindingLock.
    m_binding.swap(binding);
}

void ADHealingBinding::setDomain(const std::string& domain) {
    // Held across both steps, so that no operation can reconnect the old domain's binding before
    // it is replaced.
    const Lock hold(m_opLock);
    disconnect();
    replaceHeld(std::make_shared<ADBinding>(
        ADTarget{domain, m_isGlobalCatalog, getServer(), getSite()}, *held()));
}

void ADHealingBinding::setBinding(std::shared_ptr<ADBinding> binding) {
    const Lock hold(m_opLock);
    // Compared before the replacement, after which getServer would name the new server.
    const bool isOtherServer = binding->getServer() != getServer();
    replaceHeld(std::move(binding));
    // A failure of the old server says nothing about the new one, so noteUse clears it. In
    // disconnected mode the times stay as they are.
    if (isOtherServer && isAvailable()) noteUse();
}

bool ADHealingBinding::setBindingUnlessSearching(std::shared_ptr<ADBinding> binding) {
    const Lock hold(m_opLock);
    // A paged search can go on only over the connection it began on, so the binding isn't replaced
    // under one. The lock makes the check and the replacement one step.
    if (getActiveSearchCount() > 0) return false;
    setBinding(std::move(binding));
    return true;
}

// Runs the operation once, under m_opLock from the connection check to the result. The loop is
// needed because ensureConnected has released the lock when it returns: another thread, such as
// one in age, may close the connection before it is taken here.
template <class Operation>
auto ADHealingBinding::attempt(Attempt which, const Operation& operation) {
    for (;;) {
        ensureConnected();
        const Lock hold(m_opLock);
        if (!isConnected()) continue;
        noteUse();
        const std::shared_ptr<ADBinding> binding = held();
        const bool hasDelay = failoverDelayOf(binding->getDomain()).count() > 0;
        // With a delay set, a reconnect inside ADBinding must not switch servers, or it would get
        // round allowDCFailover.
        binding->setReconnectFailover(hasDelay ? Failover::no : Failover::yes);
        std::optional<ExtendedTimeoutLock> patience;
        // The second attempt gets longer timeouts, which last until this scope is left.
        if (which == Attempt::repeated) patience.emplace(*binding);
        try {
            return operation(*binding, which);
        } catch (const std::exception& error) {
            // Starts the failover delay unless it is running already. A lost connection is also
            // noted as closed, so that the next ensureConnected opens a new one.
            if (isConnectionFailure(error)) noteFailure();
            if (!binding->isConnected()) noteClosed();
            throw;
        }
    }
}

// Makes up to two attempts and decides what a failure means for the binding. The outer handler
// covers the whole body, so errors of the first check also get the outage name.
template <class Operation>
auto ADHealingBinding::run(Access access, const char* name, std::string_view subject,
                           const Operation& operation) try {
    unexpectedDisconnectCheck();
    for (Attempt which = Attempt::first;; which = Attempt::repeated) {
        try {
            return attempt(which, operation);
        } catch (const KELException& error) {
            // ADBinding has repeated a read that lost its connection already.
            const bool isWorthRepeating = isRetryableLdapFailure(error) &&
                                          (access == Access::write || error.rc() == LDAP_TIMEOUT);
            // Not repeated once disconnected mode has begun, since the second attempt would just
            // fail in ensureConnected.
            if (which == Attempt::first && isAvailable() && isWorthRepeating && !isShuttingDown()) {
                LOG(logger, DEBUG, "Retrying %s after failure (DC:%s): %s", name,
                    getServer().c_str(), error.what());
                continue;
            }
            LOG(logger, DEBUG, "LDAP %s %s failed: %s", name, std::string(subject).c_str(),
                error.what());
            if (isAvailable() && isConnectionFailure(error)) {
                // Only a server that failed twice is dropped from the network state. Disconnected
                // mode begins after a single failure too, if that wasn't worth repeating.
                if (which == Attempt::repeated) networkState().flushDC(getServer());
                unexpectedDisconnect(error.what());
            }
            throw;
        }
    }
} catch (ZORVException& error) {
    error.setDomain(outageName());
    throw;
}

// The answer to the first attempt may have been lost after the server made the change. The server
// then refuses the second one, and `isDone` tells whether that is the reason.
template <class Change, class Check>
void ADHealingBinding::change(const char* name, const ADObject& object, const Change& send,
                              const Check& isDone) {
    run(Access::write, name, object.dn(), [&](ADBinding& binding, Attempt which) {
        try {
            send(binding);
        } catch (const LDAPException& error) {
            const bool mayBeOurs =
                error.rc() == LDAP_ALREADY_EXISTS || error.rc() == LDAP_NO_SUCH_OBJECT;
            // If an add succeeds but its answer times out, the second add gets
            // LDAP_ALREADY_EXISTS; the object is then found and the call succeeds. On the first
            // attempt the same code is a real error.
            if (which == Attempt::first || !mayBeOurs || !isDone(binding)) throw;
        }
    });
}

ADObject ADHealingBinding::fetch(const FetchRequest& request) {
    return run(Access::read, "fetch", request.dn,
               [&](ADBinding& binding, Attempt) { return binding.fetch(request); });
}

ADObjectList ADHealingBinding::search(const SearchRequest& request) {
    return run(Access::read, "search", request.base + ":" + request.filter,
               [&](ADBinding& binding, Attempt) { return binding.search(request); });
}

ADObjectList ADHealingBinding::children(const ADObject& parent, const AttributeList& attributes) {
    return run(Access::read, "children", parent.dn(),
               [&](ADBinding& binding, Attempt) { return binding.children(parent, attributes); });
}

PagedObjectList ADHealingBinding::pagedSearch(unsigned pageSize, const SearchRequest& request) {
    // shared_from_this requires that a shared_ptr owns this binding.
    auto search = std::make_shared<PagedObjectListImpl>(shared_from_this(), request, pageSize);
    // Reads the first page at once, so its errors reach the caller here. The qualified name
    // bypasses any override.
    ADHealingBinding::doPagedSearch(*search, pageSize);
    return search;
}

void ADHealingBinding::doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) {
    const auto read = [&](ADBinding& binding, Attempt) { binding.doPagedSearch(search, pageSize); };
    // An empty cookie means that no page has been read, so the search may start on any connection
    // and be repeated.
    if (search.cookie.empty())
        return run(Access::read, "doPagedSearch", makeSearchKey(search), read);
    // Only the connection on which the search began can go on with it. Its loss says little about
    // the controller: the next operation finds out.
    unexpectedDisconnectCheck();
    const Lock hold(m_opLock);
    const std::shared_ptr<ADBinding> binding = held();
    try {
        read(*binding, Attempt::first);
        noteUse();
    } catch (LDAPException& error) {
        if (!binding->isConnected()) noteClosed();
        error.setDomain(outageName());
        throw;
    }
}

void ADHealingBinding::getAttributeValues(const ADObject& object, const std::string& name,
                                          ExtendedDN extendedDNs) {
    run(Access::read, "getAttributeValues", object.dn() + " (" + name + ")",
        [&](ADBinding& binding, Attempt) {
            binding.getAttributeValues(object, name, extendedDNs);
        });
}

void ADHealingBinding::add(const ADObject& object) {
    // The new object has no GUID from the server yet, so finding its DN is what shows that the add
    // was made.
    change(
        "add", object, [&](ADBinding& binding) { binding.add(object); },
        [&](ADBinding& binding) { return !lookAt(binding, object.dn()).isNull(); });
}

void ADHealingBinding::rename(const ADObject& object, const std::string& newName) {
    change(
        "rename", object, [&](ADBinding& binding) { binding.rename(object, newName); },
        [&](ADBinding& binding) { return isAt(binding, object, dnAfterRename(object, newName)); });
}

void ADHealingBinding::update(const ADObject& object, Modification modification) {
    // There is no isDone check for an update, so an error of the second attempt goes to the
    // caller.
    run(Access::write, "update", object.dn(),
        [&](ADBinding& binding, Attempt) { binding.update(object, modification); });
}

void ADHealingBinding::remove(const ADObject& object, TreeDelete treeDelete) {
    // Here the goal is absence: a repeated remove that gets LDAP_NO_SUCH_OBJECT succeeds when
    // nothing is found at the DN.
    change(
        "remove", object, [&](ADBinding& binding) { binding.remove(object, treeDelete); },
        [&](ADBinding& binding) { return lookAt(binding, object.dn()).isNull(); });
}

void ADHealingBinding::move(const ADObject& object, const std::string& newParent) {
    // After a move whose answer was lost, the old DN is gone and the second attempt fails, so the
    // check looks under the new parent.
    change(
        "move", object, [&](ADBinding& binding) { binding.move(object, newParent); },
        [&](ADBinding& binding) { return isAt(binding, object, dnAfterMove(object, newParent)); });
}

}  // namespace zorv
