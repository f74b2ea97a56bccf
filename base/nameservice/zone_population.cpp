#include "base/nameservice/zone_population.h"

#include <map>

#include "base/access/user_access.h"
#include "base/directory/sid_domains.h"
#include "base/directory/thread_work.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/membership/batches.h"
#include "base/object/unix_id.h"
#include "base/rights/rights.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "base/users/user_helper.h"

namespace zorv {

namespace {

LogCategory logger("base.zonehier");

// `key` is "cn=" and the user's SID.
void fetchForeignUser(const std::string& key, DeferredFailure& outage) {
    throwIfShuttingDown();
    try {
        const SID sid(upper(key.substr(key.find('=') + 1)));
        if (sid.empty() || !isForeignSid(sid)) return;
        LOG(logger, DEBUG, "trying fetch by sid %s", key.c_str());
        find(sid, *getUserAttributes(), defaultOps);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Cannot get cross forest user %s not found", key.c_str());
        if (isConnectionFailure(error)) outage.keepOtherDomains(error);
    }
}

void fetchUsersOfDomain(const std::string& domain, const std::vector<std::string>& dns,
                        DeferredFailure& outage) {
    for (const auto batch : inBatches(dns)) {
        throwIfShuttingDown();
        try {
            batchFetchUsers(getBinding(domain), {batch.begin(), batch.end()}, defaultOps);
        } catch (const ZORVException& error) {
            LOG(logger, WARN, "Cannot get %zu user assignments to domain %s", batch.size(),
                domain.c_str());
            if (isConnectionFailure(error)) outage.keepOtherDomains(error);
        }
    }
}

void fetchAssignedUsers(const std::set<std::string>& keys, DeferredFailure& outage) {
    const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
    LOG(logger, DEBUG, "Loading user assignments... ");
    std::map<std::string, std::vector<std::string>> byDomain;
    for (const std::string& key : keys) {
        if (!containsNoCase(key, ",dc=")) {
            fetchForeignUser(key, outage);
            continue;
        }
        try {
            byDomain[DN::domainFromDN(key)].push_back(key);
        } catch (const BadDataException&) {
            LOG(logger, DEBUG, "Cannot user %s not found", key.c_str());
        }
    }
    for (const auto& [domain, dns] : byDomain) fetchUsersOfDomain(domain, dns, outage);
}

}  // namespace

void populateCache(const ZoneHierarchy& zones) {
    if (!zones.isHierarchical()) return;
    const sam::Assignments assigned = sam::GetAssignments(sam::Roles::visibleOnly);
    DeferredFailure outage;
    if (assigned.localGroups.empty()) fetchAssignedUsers(assigned.users, outage);
    const bool anybody = assigned.allUsers || !assigned.localGroups.empty();
    populateFromSchemas(zones, DSObjectType_User, anybody ? "" : "(keywords=altGuid:*)", outage);
    outage.rethrow();
}

void populateFromSchemas(const ZoneHierarchy& zones, DSObjectType type, std::string_view filter,
                         DeferredFailure& outage) {
    for (const ExtSchemaPtr& schema : zones.schemas()) {
        try {
            schema->populateCache(type, filter);
        } catch (const ZORVException& error) {
            outage.keepOtherDomains(error);
        }
    }
}

bool listsPrivateGroups() { return Props().getBool(PN::QUORAD_ITERATE_PRIVATE_GROUPS, false); }

void cachePrivateGroups() {
    const UserObjectHelper& users = UserObjectHelper::instance();
    std::string key;
    for (ADObject user = users.getFirstByName(key); !user.isNull();
         user = users.getNextByName(key)) {
        throwIfShuttingDown();
        const auto gid = getUnixId(user, PN::ZORV_GID);
        if (gid && gid == getUnixId(user, PN::ZORV_UID))
            findGroupByGID(*gid, PrivateGroups::include);
    }
}

}  // namespace zorv
