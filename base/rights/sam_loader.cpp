#include "base/rights/sam_loader.h"

#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/zones/zone_objects.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

// No object when the store has no scope of that name, as most hosts have none of their own.
ADObject OpenScope(const ADObject& store, const std::string& name, CacheOps ops) {
    ADObjectList scopes;
    forEachChild({.filter = "(&(objectClass=msDS-AzScope)(msDS-AzScopeName=" +
                            DN::escapeLDAPString(name) + "))",
                  .base = store.dn(),
                  .attributes = *getAttributeList(AttrListId::azScope)},
                 ops, [&](const ADObject& scope) { scopes.push_back(scope); });
    if (scopes.empty()) return nullptr;
    if (scopes.size() > 1) {
        std::string dns;
        for (const ADObject& scope : scopes) dns += scope.dn() + ", ";
        LOG(logger, WARN, "%zu Scope %s were found, chose the first one: %s", scopes.size(),
            name.c_str(), dns.c_str());
    }
    return scopes.front();
}

// Whether this host may not read the container's attributes, or can't ask for them. It may still be
// allowed to read the objects in it.
bool isUnreadable(const std::string& container) {
    try {
        const ADObject found = getStoreBinding(container)->fetch(
            container, *getAttributeList(AttrListId::azContainer), CacheOps::none);
        return isUsable(found) && !isReadable(found);
    } catch (const ZORVException&) {
        return true;
    }
}

}  // namespace

SamLoader::SamLoader(XRCache& cache, ZoneStyle style, const StoreSource& source,
                     CacheOps lookupFlags, std::vector<std::string> lastContainers)
    : m_cache(cache),
      m_style(style),
      m_source(source),
      m_lookupFlags(lookupFlags),
      m_lastContainers(std::move(lastContainers)),
      m_insertPam(cache.prepare(
          "insert into pam(name, description, application, operation, dn) values(?, ?, ?, ?, ?)")),
      m_insertCommand(cache.prepare(
          "insert into command(name, description, cmd, form, xrdo_runas, flags, priority, umask,"
          " keep_env, del_env, add_env, path, operation, xrsh_runas, dn, serole, setype, digest)"
          " values(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, nullif(?, ''), ?, ?, ?, ?, ?, ?, ?)")),
      m_insertRole(cache.prepare(
          "insert into role(name, timebox, sysrights, rsh, description, dn, allowlocaluser,"
          " visible) values(?, nullif(?, ''), ?, nullif(?, ''), ?, ?, ?, ?)")),
      m_linkPam(cache.prepare("insert into role_pam values(?, ?)")),
      m_linkCommand(cache.prepare("insert into role_cmd values(?, ?)")),
      m_insertAssignment(cache.prepare(
          "insert into assignment(role, principal_type, principal, start, [end], computer_role)"
          " values(?, ?, ?, nullif(?, 0), nullif(?, 0), nullif(?, ''))")),
      m_insertMember(cache.prepare("insert or ignore into member values(?, ?)")) {}

void SamLoader::loadStore(const ZoneStore& zone) {
    loadRights(zone);
    loadRoles(zone);

    const CacheOps ops = m_source.DecideCacheops(zone, StorePart::assignments);
    LOG(logger, DEBUG, "->Load xr data store:%s scope:\n", zone.zoneDN.c_str());
    loadAssignments(zone.store, ops);
    for (const std::string& name : zone.scopeNames) {
        const ADObject scope = OpenScope(zone.store, name, ops);
        if (scope.isNull()) {
            LOG(logger, DEBUG, "failed to open AZ scope %s\n", name.c_str());
            continue;
        }
        LOG(logger, DEBUG, "->Load xr data store:%s scope:%s\n", zone.zoneDN.c_str(), name.c_str());
        loadAssignments(scope, ops);
    }
}

// Calls `visit` for each object in the container `request.base` of a store. A search finds nothing
// in a container that this host may no longer read. That must not pass for the answer, nor may the
// object cache remember it.
void SamLoader::readContainer(SearchRequest request, CacheOps ops,
                              const std::function<void(ADObject&)>& visit) {
    const bool wasReadable = listContains(m_lastContainers, request.base, Case::ignored);
    const bool isCached = has(ops, CacheOps::read);
    const bool mayBeHidden = !(wasReadable && isCached) && isUnreadable(request.base);
    bool isEmpty = true;
    if (wasReadable && mayBeHidden) {
        forEachChild(request, CacheOps::none, [&](ADObject&) { isEmpty = false; });
        if (isEmpty)
            throw NotFoundException("This host may no longer read " + request.base +
                                    ". To go on without its roles, delete " + XR_CACHE_PATH);
    }
    forEachChild(request, ops, [&](ADObject& object) {
        isEmpty = false;
        visit(object);
    });
    if (!isEmpty && !mayBeHidden) m_containers.insert(request.base);
}

void SamLoader::loadLocalAccounts() {
    expandLocalGroup();
    loadLocalUsers();
}

}  // namespace zorv::sam
