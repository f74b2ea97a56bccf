#include "base/autozone/allow_lists.h"

#include <algorithm>
#include <functional>

#include "base/autozone/account_names.h"
#include "base/autozone/scope_markers.h"
#include "base/autozone/settings.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/deferred_failure.h"
#include "base/directory/find.h"
#include "base/directory/paged_search_data.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/membership/batches.h"
#include "base/membership/group_members.h"
#include "base/membership/group_type.h"
#include "base/membership/member_lists.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/zones/walk_failures.h"
#include "safe/clock.h"

namespace zorv::autozone {

namespace {

LogCategory logger(AUTO_ZONE_LOG);

// A digest of the three lists, a blank, and the time of their last change.
constexpr char LISTS_SETTING[] = "autozonelists";

// Fetches members without preparing them. Preparing a member would ask the allow lists again.
constexpr CacheOps SIDS_ONLY = defaultOps | CacheOps::unprepared;

std::string sidOf(const ADObject& account) { return account.sid().toMSString(); }

// Is called in a catch block when a domain can't be asked about a name, a group or its members.
// Goes on without that domain, or throws the exception again.
using OutageHandler = std::function<void(const ZORVException&)>;

OutageHandler keepIn(DeferredFailure& outage) {
    return [&](const ZORVException& error) { outage.keepOtherDomains(error); };
}

// Returns a null object when the configuration excludes the name's domain.
ADObject findNamed(const std::string& name, const char* category) {
    try {
        return findUserGroupObject(name, category, defaultOps);
    } catch (const BaseException& error) {
        if (!isBlockedName(error)) throw;
        return nullptr;
    }
}

// Looks up the accounts that `names` stand for and stores their SIDs in the list's scope marker,
// unless a domain could not be asked. It stops after `limit` accounts; 0 means no limit.
ADObjectList resolve(ScopeKind kind, const ValueList& names, int limit, const OutageHandler& goOn) {
    const bool areUsers = kind == ScopeKind::users;
    ADObjectList accounts;
    ScopeMarker marker{.populated = limit == 0};
    bool askedAll = true;
    for (const std::string& name : names) {
        if (limit != 0 && std::ssize(accounts) >= limit) break;
        throwIfShuttingDown();
        ADObject account(nullptr);
        try {
            account = findNamed(name, areUsers ? AD_USER_CATEGORY : AD_GROUP_CATEGORY);
        } catch (const ZORVException& error) {
            goOn(error);
            askedAll = false;
            continue;
        }
        if (account.isNull()) {
            LOG(logger, INFO, "Unable to find %s with name '%s'.", areUsers ? "user" : "group",
                name.c_str());
            marker.populated = false;
        } else if (marker.sids.insert(sidOf(account)).second) {
            accounts.push_back(account);
        }
    }
    const ScopeMarker stored = getScopeMarker(kind, names);
    if (askedAll && (stored.sids != marker.sids || stored.populated != marker.populated))
        storeScopeMarker(kind, names, marker);
    return accounts;
}

// Returns the groups of the scope marker. Returns nothing when the marker is incomplete, or when
// one of its groups has been deleted or renamed, since another group may have the name by now.
std::optional<ADObjectList> groupsOfMarker(const ValueList& names, const OutageHandler& goOn) {
    const ScopeMarker marker = getScopeMarker(ScopeKind::groupsOfUsers, names);
    if (!marker.populated) return std::nullopt;
    ADObjectList groups;
    for (const std::string& sid : marker.sids) {
        ADObject group(nullptr);
        try {
            group = find(SID(sid), *getGroupAttributes(), defaultOps);
        } catch (const ZORVException& error) {
            goOn(error);
            continue;
        }
        if (!isUsable(group) || group.category() != AD_GROUP_CATEGORY) {
            LOG(logger, INFO,
                "Unable to find group with sid '%s' in AD. All users in this group are not "
                "included in the AutoZone.",
                sid.c_str());
            return std::nullopt;
        }
        if (!isObjectInList(group, names)) return std::nullopt;
        groups.push_back(group);
    }
    return groups;
}

ADObjectList securityGroupsNamed(const ValueList& names, const OutageHandler& goOn) {
    if (names.empty()) return {};
    std::optional<ADObjectList> groups = groupsOfMarker(names, goOn);
    if (!groups) groups = resolve(ScopeKind::groupsOfUsers, names, 0, goOn);
    std::erase_if(*groups, [](const ADObject& group) {
        if (groupTypeOf(group) & GROUP_TYPE_SECURITY) return false;
        LOG(logger, INFO, "Group '%s' was skipped because this is a distribution group",
            group.dn().c_str());
        return true;
    });
    return std::move(*groups);
}

// Makes sure that `group` has its member SIDs. An expired list is fetched at once, because a
// decision based on it would last for another cache age.
void requireMemberSids(const ADObject& group) {
    if (_chkMemberRefresh(group, SIDS_ONLY, MemberSide::directory) == MemberState::upToDate) return;
    LOG(logger, DEBUG, "Expand all AD users in the group %s (sid:%s) ....", group.dn().c_str(),
        sidOf(group).c_str());
    try {
        fetchGroupUsers(group, SIDS_ONLY);
    } catch (const ZORVException&) {
        if (!hasMemberList(group, MemberSide::directory)) throw;
        LOG(logger, DEBUG, "getUsersInGroup: Using old lists for group '%s'", group.dn().c_str());
    }
    if (!hasMemberList(group, MemberSide::directory)) throwMembersUnknown(group);
}

// Whether the users whose primary group is nested in an allowed group are let in. Those whose
// primary group is the allowed group itself always are.
bool countsNestedPrimaryGroups() {
    return Props().getBool(PN::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP,
                           defaults::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP);
}

SID primaryGroupOf(const ADObject& user) {
    SID sid = user.sid();
    sid.setRid(user.getUInt(PN::AD_PRIMARYGROUPID, 0));
    return sid;
}

bool isPrimaryGroupNestedIn(const ADObject& group, const ADObject& user) {
    if (!countsNestedPrimaryGroups() || group[PN::ZORV_SUBGROUPS].empty() ||
        !user.hasValue(PN::AD_PRIMARYGROUPID))
        return false;
    const ADObject primary = find(primaryGroupOf(user), *getGroupAttributes(), defaultOps);
    return isUsable(primary) && hasValue(group, PN::ZORV_SUBGROUPS, primary.dn());
}

bool isMember(const ADObject& user, const ADObject& group) {
    if (primaryGroupOf(user) == group.sid()) return true;
    requireMemberSids(group);
    if (std::ranges::binary_search(group[PN::ZORV_EXPANDEDADMEMBERS], sidOf(user)) ||
        isPrimaryGroupNestedIn(group, user))
        return true;
    requireMembershipKnown(group, user);
    return false;
}

bool isObjectInGroupList(const ADObject& user, const ValueList& names) {
    DeferredFailure outage;
    const auto goOn = [&](const ZORVException& error) {
        if (!isOtherDomainsFailure(error) || mayHoldAccount(error.domain(), user))
            outage.keepOtherDomains(error);
    };
    const auto admits = [&](const ADObject& group) {
        if (!mayHoldAccount(DN::domainFromDN(group.dn()), user)) return false;
        try {
            return isMember(user, group);
        } catch (const ZORVException& error) {
            outage.keepOtherDomains(error);
            return false;
        }
    };
    if (std::ranges::none_of(securityGroupsNamed(names, goOn), admits)) {
        // The user may belong to a group that could not be asked about.
        outage.rethrow();
        return false;
    }
    LOG(logger, DEBUG, "AD User %s(sid:%s) is allowed in AutoZone.",
        user.getString(PN::AD_SAMACCOUNTNAME).c_str(), sidOf(user).c_str());
    return true;
}

bool isListed(const ADObject& account, ScopeKind kind, const ValueList& names, CacheOps ops) {
    if (names.empty()) return false;
    const ScopeMarker marker = getScopeMarker(kind, names);
    if (marker.sids.contains(sidOf(account))) return true;
    // An account that was made since, of the same name as a former one, isn't among the SIDs.
    if (!isObjectInList(account, names)) return false;
    // The joined domain may get a user of that name, who then keeps out one of another domain.
    if (has(ops, CacheOps::store) &&
        equalNoCase(DN::domainFromDN(account.dn()), joinedDomainName()))
        addToScopeMarker(kind, names, sidOf(account));
    return true;
}

// Prepares `account` and passes it to `observer`. Returns whether the account has a Unix identity.
bool admit(const ADObject& account, const ExtSchema::PopulateObserver& observer) {
    const ADObject prepared = ensureRequiredAttributes(account, defaultOps);
    if (prepared.isNull() || !prepared.hasValue(PN::ZORV_UNIXNAME)) return false;
    if (observer) observer(prepared);
    return true;
}

// The walk over all allowed users. It ends after `limit` users; 0 means no limit.
class Population final {
public:
    Population(int limit, const ExtSchema::PopulateObserver& observer)
        : m_limit(limit), m_observer(observer) {}

    bool isFull() const { return m_limit != 0 && std::ssize(m_found) >= m_limit; }

    void add(const ADObject& user) {
        if (!isFull() && isUsable(user) && !m_found.contains(sidOf(user)) &&
            admit(user, m_observer))
            m_found.insert(sidOf(user));
    }

    void addMembersOf(const ADObject& group) {
        if (!getUsersInGroup(group)) throwMembersUnknown(group);
        for (const std::string& sid : group[PN::ZORV_EXPANDEDADMEMBERS])
            add(dcCache().fetch(ADObjectHelper::instance().indexOfSid(SID(sid))));
        // With that setting, the list above has the users whose primary group is `group` itself.
        if (!countsNestedPrimaryGroups())
            addPrimaryMembersOf(group);
        else
            for (const std::string& dn : group[PN::ZORV_SUBGROUPS])
                if (const ADObject nested = find(dn, *getGroupAttributes(), defaultOps);
                    isUsable(nested))
                    addPrimaryMembersOf(nested);
        for (const MemberSide side : {MemberSide::directory, MemberSide::unixNames})
            requireAllMembers(group, side);
    }

private:
    // The directory doesn't list these among the group's members.
    void addPrimaryMembersOf(const ADObject& group) {
        if (isFull()) return;
        LdapPagedSearchData2 users(
            configuredPageSize(), getBinding(DN::domainFromDN(group.dn())),
            {.filter = VS("(&(objectCategory=person)(objectClass=user)(primaryGroupID=%u))",
                          group.sid().rid()),
             .attributes = *getUserAttributes()},
            refreshOps);
        for (ADObject user(nullptr); !isFull() && !(user = users.nextObject()).isNull();) {
            throwIfShuttingDown();
            add(user);
        }
    }

    const int m_limit;
    const ExtSchema::PopulateObserver& m_observer;
    std::set<std::string> m_found;
};

}  // namespace

AllowLists::AllowLists()
    : m_users(Props().getTrustedValueList(PN::AUTO_SCHEMA_ALLOW_USERS)),
      m_groupsOfUsers(Props().getTrustedValueList(PN::AUTO_SCHEMA_ALLOW_GROUPS)),
      m_groups(Props().getTrustedValueList(PN::AUTO_SCHEMA_GROUPS)) {}

bool AllowLists::isObjectAllowed(const ADObject& account, CacheOps ops) const {
    const std::string category = account.category();
    if (category == AD_USER_CATEGORY)
        return !restrictsUsers() || isListed(account, ScopeKind::users, *m_users, ops) ||
               isObjectInGroupList(account, *m_groupsOfUsers);
    if (category != AD_GROUP_CATEGORY) return true;
    if (hasGroups())
        return !restrictsGroups() || isListed(account, ScopeKind::groups, *m_groups, ops);
    LOG(logger, TRACE, "Disallow group object: %s", account.dn().c_str());
    return false;
}

bool AllowLists::admitsMembersOf(const ADObject& group) const {
    return !m_groupsOfUsers->empty() && (getScopeMarker(ScopeKind::groupsOfUsers, *m_groupsOfUsers)
                                             .sids.contains(sidOf(group)) ||
                                         isObjectInList(group, *m_groupsOfUsers));
}

void AllowLists::populateUsers(int limit, const ExtSchema::PopulateObserver& observer) const {
    DeferredFailure outage;
    Population population(limit, observer);
    for (const ADObject& user : resolve(ScopeKind::users, *m_users, limit, keepIn(outage)))
        population.add(user);
    for (const ADObject& group : securityGroupsNamed(*m_groupsOfUsers, keepIn(outage))) {
        if (population.isFull()) break;
        try {
            population.addMembersOf(group);
        } catch (const ZORVException& error) {
            outage.keepOtherDomains(error);
        }
    }
    if (population.isFull()) warnOfLimit(DSObjectType_User, limit);
    outage.rethrow();
}

void AllowLists::populateGroups(int limit, const ExtSchema::PopulateObserver& observer) const {
    DeferredFailure outage;
    const ADObjectList groups = resolve(ScopeKind::groups, *m_groups, limit, keepIn(outage));
    for (const ADObject& group : groups) admit(group, observer);
    if (limit != 0 && std::ssize(groups) >= limit) warnOfLimit(DSObjectType_Group, limit);
    outage.rethrow();
}

void AllowLists::expireEarlierDecisions() const {
    const JoinedDomainPtr agent = joinedDomain();
    if (!agent || !agent->isDaemon) return;
    std::string text;
    for (const ValueListPtr& list : {m_users, m_groupsOfUsers, m_groups})
        text += joinStrings(*list, "\n") + "\n\n";
    const std::string digest = Guid::generateByName({}, text).toString();

    const std::vector<std::string> saved = tokenize(loadSettingWithDefault(LISTS_SETTING, ""), " ");
    time_t changed = saved.size() == 2 ? stringToInt64(saved[1]) : 0;
    if (saved.empty() || saved[0] != digest) {
        // An object's acquisition time has whole seconds only.
        if (!saved.empty()) changed = wallSeconds() + 1;
        saveSetting(LISTS_SETTING, digest + " " + std::to_string(changed), SettingAccess::open,
                    /*retryOnFailure=*/true);
    }
    // After the clock was set back, the saved time may be in the future and would expire every new
    // object.
    changed = std::min(changed, wallSeconds() + 1);
    if (changed > 0 && !ObjectHelper::mustRefreshBasedOnTime(changed - 1))
        ObjectHelper::setAllObjectsExpired(changed);
}

bool getUsersInGroup(const ADObject& group) {
    LOG(logger, DEBUG,
        "getUsersInGroup:Get all AD members include users who have this as primary group, for "
        "group '%s'",
        group.dn().c_str());
    // The SIDs are fetched first, since preparing each member checks it against them.
    try {
        if (fetchGroupUsers(group, SIDS_ONLY) == MemberFetch::couldNotAsk) return false;
    } catch (const ZORVException& error) {
        if (!isOtherDomainsFailure(error) || !hasMemberList(group, MemberSide::directory)) throw;
    }
    return fetchGroupUsers(group, refreshOps) != MemberFetch::couldNotAsk;
}

}  // namespace zorv::autozone
