/*
 * Runs directory operations over a connection that may first have to be opened or replaced. The
 * overrides hand their LDAPBinding counterpart to `run`, which gets a connection from
 * `ensureConnection` and, when it is lost, asks `dropConnection` whether a read is worth a second
 * try. `m_mutex` is held for a whole operation, but `m_stateMutex` just while `m_state` or
 * `m_renewal` is copied or swapped, so their getters don't wait for a slow search. `m_standing`
 * tells the next `connect` how the last controller fared.
 */
#include "base/binding/ad_binding.h"

#include <algorithm>

#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_names.h"
#include "base/ldap/errors.h"
#include "base/ldap/ldap_connection.h"
#include "base/ldap/paged_search.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ad");

// The principal of `user`. A name without a realm gets the realm of `domain`.
KerberosPrincipal principalOf(krb5_context context, const std::string& user,
                              const std::string& domain) {
    const size_t at = std::min(user.find('@'), user.size());
    return parsePrincipal(context,
                          escapePrincipalComponent(user.substr(0, at)) + upper(user.substr(at)),
                          upper(domain));
}

}  // namespace

// The target for a binding derived from `other`. A global catalog is located by the forest's name.
ADTarget ADBinding::targetBeside(ADBinding& other, bool globalCatalog) {
    if (!globalCatalog || other.getFlags())
        return {other.getDomain(), globalCatalog, other.getServer(), other.getSite()};
    std::string forest = other.state().forest;
    if (forest.empty()) {
        const ADObject rootDse = other.fetch({.attributes = {"rootDomainNamingContext"}});
        forest = DN::domainFromDN(rootDse.getString("rootDomainNamingContext"));
    }
    LOG(logger, DEBUG, "Binding to domain '%s'", forest.c_str());
    // No server is named, because the controller of `other` need not be a global catalog.
    return {forest, true, "", other.getSite()};
}

struct ADBinding::OwnCache {
    OwnCache(const KerberosContext& original, const std::string& user, const std::string& domain)
        : context(original.clone()), cache(context, principalOf(context, user, domain)) {}

    // Declared before `cache`, which is built from it, so that it is also destroyed after it.
    const KerberosContext context;
    const MemoryCCache cache;
};

ADBinding::Credentials ADBinding::ownerOf(const std::string& ccacheName,
                                          KerberosContextPtr context) {
    if (!context) context = std::make_shared<const KerberosContext>();
    // The default name belongs to the cloned context, which dies at the end of this statement. The
    // conditional yields a std::string, so the name has been copied by then.
    return {context, ccacheName.empty() ? krb5_cc_default_name(context->clone()) : ccacheName};
}

ADBinding::Credentials ADBinding::userNamed(const std::string& user, const std::string& domain) {
    const auto context = std::make_shared<const KerberosContext>();
    const auto cache = std::make_shared<const OwnCache>(*context, user, domain);
    return {context, cache->cache.name(), cache};
}

ADBinding::ADBinding(const ADTarget& target, Credentials credentials)
    : m_credentials(std::move(credentials)),
      m_globalCatalog(target.globalCatalog),
      m_state{.domain = target.domain == "$" ? "" : upper(target.domain), .site = target.site} {
    setServer(lower(target.server));
}

ADBinding::ADBinding(const ADTarget& target, const std::string& ccacheName,
                     KerberosContextPtr context)
    : ADBinding(target, ownerOf(ccacheName, std::move(context))) {}

ADBinding::ADBinding(const ADTarget& target, const std::string& user, const Shredder& password)
    : ADBinding(target, userNamed(user, target.domain)) {
    m_renewal = {.callback = gic_with_password_callback(password), .isForgotten = true};
}

ADBinding::ADBinding(const ADTarget& target, ADBinding& other)
    : ADBinding(target, other.m_credentials) {
    m_renewal = other.renewal();
    m_sdFlags = other.getSDFlags();
}

ADBinding::ADBinding(ADBinding& other, bool globalCatalog)
    : ADBinding(targetBeside(other, globalCatalog), other) {}

void ADBinding::setGicCallback(GicCallbackFn callback) {
    // Without this lock, a bind in progress could put back the callback that it copied at its
    // start. `isForgotten` becomes false here, so the new callback is kept after it has obtained
    // tickets.
    const Lock hold(m_mutex);
    setRenewal({.callback = std::move(callback), .owner = renewal().owner});
}

ADBinding::Renewal ADBinding::renewal() const {
    const std::lock_guard hold(m_stateMutex);
    return m_renewal;
}

void ADBinding::setRenewal(Renewal renewal) {
    const std::lock_guard hold(m_stateMutex);
    std::swap(m_renewal, renewal);
}

ADBinding::State ADBinding::state() const {
    const std::lock_guard hold(m_stateMutex);
    return m_state;
}

// Callers copy the state, change it and store it whole, so without `m_mutex` around these steps
// one change could undo another.
void ADBinding::setState(State state) {
    const std::lock_guard hold(m_stateMutex);
    std::swap(m_state, state);
}

bool ADBinding::ensureConnection() {
    if (isConnected() && !connection("connect").isClosedByServer()) return false;
    const Failover failover = m_reconnectFailover;
    // An empty name makes `connect` allow failover whatever it is told, so the server is named to
    // rule that out. A binding without a server may still go to any controller.
    connect(failover == Failover::no ? getServer() : "", {}, failover);
    return true;
}

bool ADBinding::dropConnection(const LDAPException& failure, bool wasNew) {
    LOG(logger, DEBUG, "Giving up the connection to %s: %s", getServer().c_str(), failure.what());
    disconnect();
    // A healthy controller may need long for one search, and may drop a connection that was idle.
    if (failure.rc() == LDAP_TIMEOUT) {
        m_standing = Standing::timedOut;
        return false;
    }
    // Losing an old connection says little about the controller, so `m_standing` is left alone and
    // the same one is tried first.
    if (!wasNew) return true;
    reportFailure(getServer());
    m_standing = Standing::failed;
    return false;
}

template <class Operation>
auto ADBinding::run(Access access, const Operation& operation) {
    const Lock hold(m_mutex);
    // Runs at most twice: after a lost read the connection is new, and a failure on a new one
    // makes `dropConnection` return false.
    for (;;) {
        // A page cookie is of use only on the connection that issued it, so a later page must not
        // reconnect.
        const bool isNew = access != Access::nextPage && ensureConnection();
        if (access == Access::write && !isWritable())
            throw LDAPException(VS("The DC %s is not writable", getServer().c_str()), 0);
        try {
            return operation();
        } catch (const LDAPException& e) {
            // The order matters: an error that isn't a connection failure leaves the connection
            // open, while a lost write still closes it before the exception goes on.
            if (!isConnectionFailure(e) || !dropConnection(e, isNew) || access != Access::read)
                throw;
        }
    }
}

bool ADBinding::isWritable() const {
    const DCInfoPtr dc = getDCInfo(getServer(), Sniff::ifNeeded);
    return dc->up && dc->has(DS_WRITABLE);
}

ADObject ADBinding::fetch(const FetchRequest& request) {
    // The qualified call bypasses the virtual override, which would enter `run` again without end.
    return run(Access::read, [&] { return LDAPBinding::fetch(request); });
}

ADObjectList ADBinding::search(const SearchRequest& request) {
    return run(Access::read, [&] { return LDAPBinding::search(request); });
}

ADObjectList ADBinding::children(const ADObject& parent, const AttributeList& attributes) {
    return run(Access::read, [&] { return LDAPBinding::children(parent, attributes); });
}

void ADBinding::doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) {
    // Taken before the check, so that no other thread can replace the connection before the
    // search. `run` locks it again, so the mutex must be recursive.
    const Lock hold(m_mutex);
    checkConnectionOf(search);
    run(search.cookie.empty() ? Access::read : Access::nextPage,
        [&] { LDAPBinding::doPagedSearch(search, pageSize); });
}

void ADBinding::getAttributeValues(const ADObject& object, const std::string& name,
                                   ExtendedDN extendedDNs) {
    run(Access::read, [&] { LDAPBinding::getAttributeValues(object, name, extendedDNs); });
}

void ADBinding::add(const ADObject& object) {
    run(Access::write, [&] { LDAPBinding::add(object); });
}

void ADBinding::rename(const ADObject& object, const std::string& newName) {
    run(Access::write, [&] { LDAPBinding::rename(object, newName); });
}

void ADBinding::update(const ADObject& object, Modification modification) {
    run(Access::write, [&] { LDAPBinding::update(object, modification); });
}

void ADBinding::remove(const ADObject& object, TreeDelete treeDelete) {
    run(Access::write, [&] { LDAPBinding::remove(object, treeDelete); });
}

void ADBinding::move(const ADObject& object, const std::string& newParent) {
    run(Access::write, [&] { LDAPBinding::move(object, newParent); });
}

}  // namespace zorv
