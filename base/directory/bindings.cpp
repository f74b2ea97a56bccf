#include "base/directory/bindings.h"

#include <krb5.h>

#include <mutex>

#include "base/domains/agent_context.h"
#include "base/domains/closed_domains.h"
#include "base/domains/domain_list.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/machine_credentials.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

using Bindings = std::map<std::string, BindingPtr, std::less<>>;

struct BindingTable {
    std::mutex mutex;
    Bindings bindings;
};

BindingTable& table() {
    static auto& table = *new BindingTable;
    return table;
}

BindingPtr findByKey(std::string_view key) {
    const std::lock_guard hold(table().mutex);
    const auto found = table().bindings.find(key);
    return found == table().bindings.end() ? nullptr : found->second;
}

bool isListed(const std::string& key, const JoinedDomain& joined, const DomainList& domains) {
    return key == GLOBAL_CATALOG || key == joined.domain || key == joined.forest ||
           domains.find(key);
}

// Any name can be typed at a login prompt, and only real domains may enter the table.
std::optional<bool> exists(const std::string& key, const JoinedDomain& joined,
                           const DomainList& domains) {
    if (key.empty()) return false;
    if (key == GLOBAL_CATALOG || key == joined.domain) return true;
    if (isClosedDomain(key)) return false;
    return isListed(key, joined, domains) ? true : lookUpDomainInDNS(key);
}

void requireDomain(const std::string& key, std::string_view given, const JoinedDomain& joined) {
    const std::optional<bool> found = exists(key, joined, *getDomainList());
    if (!found) {
        DNSUnavailableException error("Cannot ask DNS about the domain " + key);
        error.setDomain(key);
        throw error;
    }
    if (!*found)
        throw KerberosException("No such domain: " + std::string(given), KRB5_REALM_UNKNOWN);
}

// Limits the number of bindings that have never connected and whose domain is not in the domain
// list. One wildcard DNS record makes any number of such domains exist, and each ageing pass would
// probe them all. Returns the bindings that were dropped.
Bindings dropStrangers(Bindings& bindings, const JoinedDomain& joined, const DomainList& domains) {
    constexpr size_t MOST_STRANGERS = 16;
    Bindings strangers;
    for (const auto& [key, binding] : bindings)
        if (!binding->hasConnected() && !isListed(key, joined, domains)) strangers[key] = binding;
    if (strangers.size() < MOST_STRANGERS) return {};
    for (const auto& [key, binding] : strangers) bindings.erase(key);
    return strangers;
}

BindingPtr makeBinding(const std::string& key, const JoinedDomain& joined) {
    LOG(logger, DEBUG, "getBinding to domain:%s", key.c_str());
    const bool isCatalog = key == GLOBAL_CATALOG;
    const std::string& forest = joined.forest.empty() ? joined.domain : joined.forest;
    try {
        const BindingPtr binding = std::make_shared<VEDezurBinding>(
            ADTarget{isCatalog ? forest : key, isCatalog}, joined.ccacheName,
            std::make_shared<const KerberosContext>(cloneAgentContext()));
        if (joined.isDaemon) binding->setGicCallback(gic_with_keytab_callback);
        return binding;
    } catch (const ZORVException& error) {
        LOG(logger, INFO, "Create binding to %s failed: %s", key.c_str(), error.what());
        throw;
    }
}

}  // namespace

BindingPtr getBinding(std::string_view domain) {
    const std::string key = upper(domain);
    if (BindingPtr binding = findByKey(key)) return binding;
    const JoinedDomainPtr joined = requireJoinedDomain();
    if (joined->domain.empty()) throw BaseException("not joined", result::NOT_JOINED);
    requireDomain(key, domain, *joined);
    const BindingPtr made = makeBinding(key, *joined);
    // These are destroyed after the lock is released.
    Bindings dropped;
    const std::lock_guard hold(table().mutex);
    dropped = dropStrangers(table().bindings, *joined, *getDomainList());
    return table().bindings.try_emplace(key, made).first->second;
}

BindingPtr dcBinding() { return getBinding(requireJoinedDomain()->domain); }

BindingPtr gcBinding() { return getBinding(GLOBAL_CATALOG); }

BindingPtr openCatalog() {
    const std::string forest = requireJoinedDomain()->forest;
    return forest.empty() || !isClosedDomain(forest) ? gcBinding() : nullptr;
}

BindingPtr getAgentBinding(std::string_view domain) {
    return joinedDomain() ? getBinding(domain) : nullptr;
}

BindingPtr findBinding(std::string_view domain) { return findByKey(upper(domain)); }

std::map<std::string, BindingPtr, std::less<>> getBindings() {
    const std::lock_guard hold(table().mutex);
    return table().bindings;
}

void disconnectBinding(std::string_view key) {
    if (const BindingPtr binding = findByKey(key)) binding->disconnect();
}

void clearBindings() {
    // Connections are closed after the lock is released.
    Bindings old;
    const std::lock_guard hold(table().mutex);
    old.swap(table().bindings);
}

void dropClosedBindings() {
    for (const auto& [key, binding] : getBindings()) {
        if (key == GLOBAL_CATALOG || !isClosedDomain(key)) continue;
        LOG(logger, INFO, "The domain %s is no longer asked", key.c_str());
        const std::lock_guard hold(table().mutex);
        table().bindings.erase(key);
    }
}

std::string getBindingPeerAddress(std::string_view domain) {
    const BindingPtr binding = findBinding(domain);
    return binding ? binding->getServerAddress() : "";
}

bool isUnknownDomain(const std::exception& error) {
    const auto* failure = dynamic_cast<const KerberosException*>(&error);
    return failure && failure->rc() == KRB5_REALM_UNKNOWN;
}

bool isConnected() {
    const BindingPtr binding = isStarted() ? findBinding(joinedDomainName()) : nullptr;
    return binding && binding->isAvailable();
}

}  // namespace zorv
