// The operations of ADBinding for joining and leaving domains.

#include <ldap.h>

#include <algorithm>
#include <functional>
#include <optional>

#include "base/binding/ad_binding.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/machine_credentials.h"
#include "base/ldap/ldap_connection.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/probes.h"
#include "base/locate/thread_context.h"

namespace zorv {

static LogCategory logger("base.bind.ad");

bool ServerInDomain(const std::string& server, const std::string& domain) {
    if (server.empty()) return false;
    const DCInfoPtr dc = getDCInfo(server, Sniff::ifNeeded);
    const bool isInDomain = dc->up && equalNoCase(dc->domain, domain);
    if (!isInDomain)
        LOG(logger, DEBUG, "ServerInDomain: Server %s does not host AD domain %s", server.c_str(),
            domain.c_str());
    return isInDomain;
}

void ADBinding::connectToWritable() {
    const ServiceType type = service().type;
    const char* const kind = m_globalCatalog ? "GC" : "domain controller";
    const std::string domain = getDomain();
    const Lock hold(m_mutex);
    std::string server = getServer();
    const DCInfoPtr current = server.empty() ? nullptr : getDCInfo(server, Sniff::ifNeeded);
    if (!current || !current->up || !CheckGoodService(type, *current, true)) {
        const ServerList servers = getDCsForDomain(domain, type, GETDC_FLAGS_WRITABLE);
        if (servers.empty()) throw NotFoundException(VS("No writable %ss found.", kind), 0);
        server = servers.front().name;
        if (ServerInDomain(server, domain)) setForcedKdc(domain, server);
    }
    LOG(logger, DEBUG, "Attempting bind to writable %s: %s", kind, server.c_str());
    if (server != getServer() || !isConnected()) connect(server);
    if (!isWritable()) throw NotFoundException(VS("Did not connect to a writable %s!", kind), 0);
}

ADObjectList ADBinding::listEntries(const std::string& dn, Scope scope) {
    const Lock hold(m_mutex);
    ensureConnection();
    ADObjectList entries;
    const auto end = connection("search").search(
        {.base = dn, .attributes = {"1.1"}, .scope = scope}, getSearchTimeout(), nullptr,
        [&](LdapEntry& entry) { entries.push_back(ADObject(entry.dn())); });
    // After a size limit, the rest can be listed once these entries are removed.
    if (end.code != LDAP_SUCCESS && end.code != LDAP_SIZELIMIT_EXCEEDED) fail(end.step, end.code);
    return entries;
}

void ADBinding::removeSubtree(const ADObject& top, bool disableTop) {
    std::optional<ADBinding> computer;
    if (listContains(top["objectClass"], "computer", Case::ignored)) {
        // A computer may change what is below its entry, which others may not.
        computer.emplace(ADTarget{.domain = getDomain(), .server = getServer()},
                         getComputerPrincipal(), Shredder());
        computer->setGicCallback(gic_with_keytab_callback);
    }
    ADBinding& remover = computer ? *computer : *this;

    // Identify the top entry by its GUID, since a DN has many spellings.
    const ADObjectList self = listEntries(top.dn(), Scope::base);
    if (self.empty() || self.front().guid().isNull())
        throw LDAPNoSuchObjectException("cannot identify " + top.dn(), LDAP_NO_SUCH_OBJECT);
    for (;;) {
        std::vector<std::string> dns;
        for (const ADObject& entry : listEntries(top.dn(), Scope::subtree))
            if (entry.guid() != self.front().guid()) dns.push_back(entry.dn());
        if (dns.empty()) break;
        // Longest first: children must be removed before their parents, whose DNs are shorter.
        std::ranges::sort(dns, std::greater(), &std::string::size);
        size_t removed = 0;
        for (const std::string& dn : dns) {
            try {
                remover.remove(ADObject(dn), TreeDelete::no);
                ++removed;
            } catch (const LDAPException& e) {
                // The entry has children that weren't listed: new ones, or ones beyond a size
                // limit.
                if (e.rc() != LDAP_NOT_ALLOWED_ON_NONLEAF || (dn == dns.back() && !removed)) throw;
            }
        }
    }
    if (disableTop) disableAccount(top);
}

void ADBinding::disableAccount(const ADObject& account) {
    constexpr int DISABLED = 2;
    const char* const CONTROL = "userAccountControl";
    const int flags = fetch({.dn = account.dn(), .attributes = {CONTROL}})[CONTROL].toInt();
    if (flags & DISABLED) return;
    const ADObject change(account.dn());
    change[CONTROL] = flags | DISABLED;
    update(change, Modification::replaceOrRemove);
}

}  // namespace zorv
