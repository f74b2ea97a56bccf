#include "base/nameservice/unix_groups.h"

#include <algorithm>
#include <map>

#include "base/access/overrides.h"
#include "base/cache/cached_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/deferred_failure.h"
#include "base/domains/domain_list.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"
#include "base/membership/batches.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/session_data.h"
#include "base/object/unix_id.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/group_helper.h"
#include "base/zones/schema_registry.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user.groups");

using Texts = std::vector<std::string>;

constexpr uint32_t NOBODY_GID = 65534;
constexpr unsigned DEFAULT_ZONE_GROUP_COUNT = 100;

bool isUnixGroup(const ADObject& group) { return isUsable(group) && !getUnixName(group).empty(); }
bool isRequired(const ADObject& group) { return group.getBool(PN::ZORV_REQUIRED, false); }
bool isOverridden(const ADObject& group) { return group.getBool(PN::ZORV_MEMBERSHIPOVER, false); }
bool isVersion2Compatible() { return Props().getBool(PN::QUORAD_VERSION2_COMPATIBLE, false); }

bool lists(const ADObject& group, const ADObject& user) {
    return hasValue(group, PN::ZORV_MEMBERS, getUnixName(user));
}

void sortRequiredFirst(ADObjectList& groups) {
    std::ranges::stable_sort(groups, lessByUnixName);
    std::ranges::stable_partition(groups, isRequired);
}

ADObject groupOf(ExtSchema& schema, const ADObject& extension) {
    if (!schema.usesExtensionObjects()) return extension;
    const std::string target = extension.getString(PN::ZORV_MANAGEDBY);
    return target.empty() ? nullptr : find(target, *getGroupAttributes(), defaultOps);
}

// The SIDs that belong to a known domain other than the joined one, by the domain's name.
std::map<std::string, Texts> sidsOfOtherDomains(const Texts& sids) {
    const DomainListPtr domains = getDomainList();
    std::map<std::string, Texts> byDomain;
    for (const std::string& sid : sids)
        if (const DomainInfo* domain = domains->find(SID(sid).domainSID()))
            byDomain[upper(domain->name)].push_back(sid);
    byDomain.erase(joinedDomainName());
    return byDomain;
}

// A group that is its own extension object is found only in its own domain, so each domain of the
// zone is searched for the groups that it has.
ADObjectList extensionsOf(ExtSchema& schema, const Texts& sids, DeferredFailure& outage) {
    ADObjectList found = schema.getExtensionObjects(sids, dcBinding(), defaultOps, ExtType::group);
    if (schema.usesExtensionObjects()) return found;
    auto elsewhere = sidsOfOtherDomains(sids);
    for (int index = 1; !elsewhere.empty(); ++index) {
        try {
            const BindingPtr binding = schema.getEnumerationBind(index);
            const auto own = elsewhere.extract(binding->getDomain());
            if (own.empty()) continue;
            const ADObjectList more =
                schema.getExtensionObjects(own.mapped(), binding, defaultOps, ExtType::group);
            found.insert(found.end(), more.begin(), more.end());
        } catch (const DomainNotFoundException&) {
            // The other domains are not part of the zone.
            break;
        } catch (const ZORVException& error) {
            outage.keepOtherDomains(error);
        }
    }
    return found;
}

bool isMember(const ADObject& group, const ADObject& user) {
    return isOverridden(group) ? lists(group, user)
                               : std::ranges::binary_search(user[PN::ZORV_GROUPSIDLIST].getValues(),
                                                            group.sid().toMSString());
}

// Appends the Unix groups with these SIDs. One that a zone knows is not sought in those beyond it.
void addGroupsOfBatch(const ADObject& user, Texts sids, ADObjectList& groups,
                      DeferredFailure& outage) {
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    for (const ExtSchemaPtr& schema : zones->schemas()) {
        LOG(logger, TRACE, "user %s getlist: %s", getUnixName(user).c_str(),
            joinComma(sids).c_str());
        for (const ADObject& extension : extensionsOf(*schema, sids, outage)) {
            ADObject group(nullptr);
            try {
                group = groupOf(*schema, extension);
            } catch (const ZORVException& error) {
                outage.keepOtherDomains(error);
            }
            if (!isUnixGroup(group)) continue;
            std::erase_if(sids, [&](const std::string& sid) {
                return CachedObjectHelper::hasSid(group, SID(sid));
            });
            if (isOverridden(group) && !lists(group, user)) continue;
            LOG(logger, DEBUG, "user %s is member of zone group %s %s at depth %d",
                getUnixName(user).c_str(), getUnixName(group).c_str(),
                group.sid().toMSString().c_str(), schema->getZoneLevel());
            groups.push_back(group);
        }
        if (sids.empty() || isVersion2Compatible()) return;
    }
    outage.attempt([&]() -> ADObject {
        zones->requireAllZones("groups of " + user.dn());
        return nullptr;
    });
}

// Keeps the failure that is being handled if only a part of the groups is missing: those of another
// domain, or of a zone that can't be read. Rethrows it otherwise.
void keepPartialFailure(const ZORVException& error, DeferredFailure& outage) {
    if (error.domain().empty() && loadedZoneHierarchy()->lacksZone())
        outage.keepCurrent();
    else
        outage.keepOtherDomains(error);
}

ADObjectList groupsByUser(const ADObject& user, DeferredFailure& outage) {
    const Texts sids = user[PN::ZORV_GROUPSIDLIST].getValues();
    ADObjectList groups;
    try {
        for (const auto batch : inBatches(sids))
            addGroupsOfBatch(user, {batch.begin(), batch.end()}, groups, outage);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "getUserGroupsByUser: %s", error.what());
        if (isConnectionFailure(error))
            LOG(logger, DEBUG, "AD is unavailable and groups not found in cache.");
        throw;
    }
    for (const ADObject& group : NssGetOverrideGroupsWithMembers())
        if (lists(group, user)) groups.push_back(group);

    sortRequiredFirst(groups);
    groups.erase(std::unique(groups.begin(), groups.end(), sameUnixName), groups.end());
    LOG(logger, DEBUG, "getUserGroupsByUser: %s is a member of %zu zone groups vs %zu AD groups",
        getUnixName(user).c_str(), groups.size(), sids.size());
    return groups;
}

ADObjectList groupsByZone(const ADObject& user, DeferredFailure& outage) {
    ADObjectList groups;
    unsigned count = 0;
    SessionData session;
    try {
        for (ADObject group(nullptr); !(group = session.nextItem(DSObjectType_Group)).isNull() &&
                                      session.currentGroup(group);
             ++count)
            if (isMember(group, user)) groups.push_back(group);
        Props().setProperty(PN::QUORAD_ZONE_GROUP_COUNT, std::to_string(count));
    } catch (const ZORVException& error) {
        // The listing has given all other groups before.
        keepPartialFailure(error, outage);
    }
    sortRequiredFirst(groups);
    LOG(logger, DEBUG,
        "getUserGroupsByZone: %s is a member of %zu zone groups vs %zu AD groups (%u total zone "
        "groups)",
        getUnixName(user).c_str(), groups.size(), user[PN::ZORV_GROUPSIDLIST].size(), count);
    return groups;
}

ADObjectList zoneGroupsOf(const ADObject& user, ZoneGroupsIteration iteration,
                          DeferredFailure& outage) {
    const size_t count = user[PN::ZORV_GROUPSIDLIST].size();
    LOG(logger, DEBUG, "user %s group list size: %zu", getUnixName(user).c_str(), count);
    if (loadedZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->getSchemaName() == AUTO_SCHEMA)
        return groupsByUser(user, outage);
    const bool zoneIsSmaller =
        iteration == ZoneGroupsIteration::allowed &&
        count >= Props().getUInt(PN::QUORAD_ZONE_GROUP_COUNT, DEFAULT_ZONE_GROUP_COUNT);
    return zoneIsSmaller || isVersion2Compatible() ? groupsByZone(user, outage)
                                                   : groupsByUser(user, outage);
}

ADObject cachedGroup(uint32_t gid) {
    return dcCache().fetch(GroupObjectHelper::instance().lookupID(gid));
}

ADObject primaryGroup(uint32_t gid, DeferredFailure& outage) {
    try {
        return findGroupByGID(gid, PrivateGroups::include);
    } catch (const ZORVException& error) {
        keepPartialFailure(error, outage);
        return cachedGroup(gid);
    }
}

// Appends the groups that the user had before, is still a member of, and that are not in `groups`.
void addFormerGroups(const ADObject& user, ADObjectList& groups) {
    for (const char* attribute : {PN::ZORV_REQUIREDGIDS, PN::ZORV_UNIXGIDS})
        for (const std::string& gid : getValues(user, attribute)) {
            const ADObject group = cachedGroup(parseNumber<uint32_t>(gid).value_or(NOBODY_GID));
            if (isUnixGroup(group) && isMember(group, user) &&
                std::ranges::none_of(groups, [&](const ADObject& each) {
                    return each.getString(PN::ZORV_GID) == gid;
                }))
                groups.push_back(group);
        }
    sortRequiredFirst(groups);
}

// A group with the primary gid names the primary group, and is in none of the lists. Only a
// complete list gets a new time.
void writeGroups(const ADObject& user, uint32_t primaryGid, const ADObjectList& groups,
                 bool isComplete) {
    Texts written = {PN::ZORV_PRIMARYGROUP, PN::ZORV_REQUIREDGROUPS, PN::ZORV_REQUIREDGIDS,
                     PN::ZORV_UNIXGROUPS, PN::ZORV_UNIXGIDS};
    for (const std::string& attribute : written) user[attribute].clear();
    for (const ADObject& group : groups) {
        if (getUnixId(group, PN::ZORV_GID) == primaryGid) {
            user[PN::ZORV_PRIMARYGROUP] = getUnixName(group);
            continue;
        }
        const bool required = isRequired(group);
        user[required ? PN::ZORV_REQUIREDGROUPS : PN::ZORV_UNIXGROUPS] += getUnixName(group);
        user[required ? PN::ZORV_REQUIREDGIDS : PN::ZORV_UNIXGIDS] += group.getString(PN::ZORV_GID);
    }
    if (isComplete) {
        user[PN::ZORV_UNIXMEMBERSHIPACQUIRED] = wallSeconds();
        written.push_back(PN::ZORV_UNIXMEMBERSHIPACQUIRED);
    }
    dcCache().storeUpdateAttrs(user, written, ZorvCache::Indexes::keep);
}

// The primary group, if there is one, and then the groups from the zones.
ADObjectList allGroupsOf(const ADObject& user, uint32_t primaryGid, ZoneGroupsIteration iteration,
                         DeferredFailure& outage) {
    if (!groupsAreKnown(user))
        throw BaseException("its groups have never been fetched", result::NETWORK_ERROR);
    ADObjectList groups;
    if (const ADObject primary = primaryGroup(primaryGid, outage); isUnixGroup(primary))
        groups.push_back(primary);
    else
        LOG(logger, INFO, "No primary group with gid %u found for user %s.", primaryGid,
            getUnixName(user).c_str());
    ADObjectList zoneGroups = zoneGroupsOf(user, iteration, outage);
    if (outage) addFormerGroups(user, zoneGroups);
    for (const ADObject& group : zoneGroups)
        if (group.hasValue(PN::ZORV_GID)) groups.push_back(group);
    return groups;
}

}  // namespace

bool refreshUnixGroups(const ADObject& user, ADObjectList* found, ZoneGroupsIteration iteration) {
    LOG(logger, DEBUG,
        "Refreshing Unix group membership for user %s, force no zone groups iteration: %s",
        getUnixName(user).c_str(), iteration == ZoneGroupsIteration::refused ? "yes" : "no");
    try {
        const uint32_t primaryGid = getUnixId(user, PN::ZORV_GID).value_or(NOBODY_GID);
        DeferredFailure outage;
        const ADObjectList groups = allGroupsOf(user, primaryGid, iteration, outage);
        writeGroups(user, primaryGid, groups, /*isComplete=*/!outage);
        if (found) found->insert(found->end(), groups.begin(), groups.end());
        if (outage)
            LOG(logger, DEBUG,
                "The Unix groups of user %s are incomplete, as a domain or zone is down",
                getUnixName(user).c_str());
        return true;
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Unix groups refresh for user %s failed: %s. Using cached groups.",
            getUnixName(user).c_str(), error.what());
        return false;
    }
}

ADObjectList getUserGroupsByUser(const ADObject& user) {
    DeferredFailure outage;
    ADObjectList groups = groupsByUser(user, outage);
    outage.rethrow();
    return groups;
}

ADObjectList getUserGroupsByZone(const ADObject& user) {
    DeferredFailure outage;
    ADObjectList groups = groupsByZone(user, outage);
    outage.rethrow();
    return groups;
}

}  // namespace zorv
