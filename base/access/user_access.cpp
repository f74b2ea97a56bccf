#include "base/access/user_access.h"

#include "base/access/legacy_mfa.h"
#include "base/cache/object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/runqueue.h"
#include "base/kerberos/user_names.h"
#include "base/membership/batches.h"
#include "base/membership/user_groups.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/system/host_names.h"
#include "base/users/account_state.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"
#include "base/zones/hierarchy.h"
#include "base/zones/profile_batch.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.zonehier.user");

constexpr uint32_t NORMAL_LOGIN = SYSRIGHT_PASSWORD_LOGIN | SYSRIGHT_NON_PASSWORD_LOGIN;
constexpr uint32_t ANY_LOGIN = NORMAL_LOGIN | SYSRIGHT_IGNORE_DISABLED;

uint32_t rightsOf(const ADObject& user) { return user.getUInt(PN::ZORV_SYSRIGHTS, 0); }

bool wasDecidedVisible(const ADObject& user) {
    return user.getInt(PN::ZORV_ZONEVISIBLE, 0) == ZONE_VISIBLE;
}

void record(const ADObject& user, sam::SysRights decision) {
    user[PN::ZORV_SYSRIGHTS] = decision.rights;
    user[PN::ZORV_ZONEVISIBLE] = decision.visible ? ZONE_VISIBLE : ZONE_INVISIBLE;
}

// Marks the decision as one that stands until the user or the user's groups are read again.
void stamp(const ADObject& user) {
    const time_t now = wallSeconds();
    user[PN::ZORV_SYSRIGHTSACQUIRED] = now;
    LOG(logger, DEBUG, "updated sysrights %u acquired %ld", rightsOf(user), now);
}

bool decisionIsFresh(const ADObject& user, CacheOps ops) {
    const time_t decided = user.getUnixTime(PN::ZORV_SYSRIGHTSACQUIRED, 0);
    const time_t groupsRead = user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0);
    if (!hasAccessDecision(user) || groupsRead >= decided || user.getAcquired() >= decided ||
        ObjectHelper::isFromFuture(decided) || expiredGroup(user, ops))
        return false;
    LOG(logger, DEBUG,
        "Cached Sysrights for user still up-to-date: isUserAllowedLogin %s %u(zone visible:%d)",
        getUnixName(user).c_str(), rightsOf(user), user.getInt(PN::ZORV_ZONEVISIBLE, 0));
    LOG(logger, TRACE, "last update %ld sysrights %ld group %ld", user.getAcquired(), decided,
        groupsRead);
    return true;
}

uint32_t mfaRights(const ADObject& user, CacheOps ops) {
    uint32_t rights = 0;
    if (IsMfaRequiredUser(user, ops)) {
        LOG(logger, DEBUG, "User %s requires MFA", getUnixName(user).c_str());
        rights |= SYSRIGHT_MFA_REQUIRED;
    }
    if (IsMfaRescueUser(user)) {
        LOG(logger, DEBUG, "User %s is MFA rescue user", getUnixName(user).c_str());
        rights |= SYSRIGHT_ALWAYS_PERMIT_LOGIN;
    }
    return rights;
}

void decideWithoutRoles(const ADObject& user, const ZoneHierarchy& zones, CacheOps ops) {
    uint32_t rights = 0;
    if (user.getBool(PN::ZORV_SHELLENABLED, false))
        rights = NORMAL_LOGIN | (zones.isMfaEnabled() ? mfaRights(user, ops) : 0);
    record(user, {rights, true});
    stamp(user);
}

// Whether the user's access can be decided now and again when a background task has fetched the
// groups. An expired list serves so once. Without any list the store may know only some of the
// user's roles, which is good enough for a listing but not for a logon.
bool canFetchGroupsLater(const ADObject& user) {
    const ThreadWork& thread = threadWork();
    if (thread.backgroundRefresh) return false;
    if (groupsAreKnown(user)) return thread.readsManyUsers || !isProvisionalDecisionOutdated(user);
    if (!thread.readsManyUsers) return false;
    try {
        return sam::GetSysRights(user).has_value();
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "%s needs a list of groups: %s", user.dn().c_str(), error.what());
        return false;
    }
}

// Whether the last decision was made for a listing, by the roles that the store knew without a list
// of groups.
bool wasDecidedWithoutGroups(const ADObject& user) {
    return hasAccessDecision(user) && !user.getBool(PN::ZORV_SYSRIGHTSFROMUSERGROUPS, false);
}

// Makes sure that the user has a list of groups, since roles may be assigned to groups. Returns
// false when the list is still to be fetched, so that the decision has to be renewed then.
bool provideGroups(const ADObject& user, CacheOps ops) {
    const bool known = groupsAreKnown(user);
    if (threadWork().bulkFillInProgress || (known && !expiredGroup(user, ops))) return true;
    if (canFetchGroupsLater(user) && scheduleRefreshUserSysrights(user)) return false;

    if (!known)
        LOG(logger, DEBUG,
            "Group membership for user (%s) was not available to determine sysrights, fetch them "
            "now!",
            getUnixName(user).c_str());
    fetchGroups(user, ops);
    // The groups of a user from behind a one-way trust come only with the user's first logon.
    if (groupsAreKnown(user) || user.hasValue(PN::ZORV_FAKEOBJECT)) return true;
    // The store still knows those roles, and when they begin and end.
    if (wasDecidedWithoutGroups(user)) return false;
    throw BaseException(VS("User (%s) group membership was not updated after fetchGroups; "
                           "connection might not be healthy",
                           getUnixName(user).c_str()),
                        result::NETWORK_ERROR);
}

// A listing looks for the users with roles under the DNs that these had when the roles were loaded.
// So the roles are loaded again at once when such a user has moved.
void reloadRolesOfMovedUser(const ADObject& user) {
    const ADObject before = dcCache().fetch(cacheKey(user));
    if (!isUsable(before) || equalNoCase(before.dn(), user.dn()) || !sam::HasOwnRoles(user)) return;
    LOG(logger, DEBUG, "%s was %s, and has roles", user.dn().c_str(), before.dn().c_str());
    sam::ScheduleBGRefresh("MovedUser", {}, {});
}

void decideFromRoles(const ADObject& user, CacheOps ops) {
    if (!user.getBool(PN::ZORV_SHELLENABLED, true)) {
        LOG(logger, TRACE, "Login was disabled via pam%s ", getUnixName(user).c_str());
        record(user, {0, true});
        return;
    }
    const bool groupsAreFresh = provideGroups(user, ops);
    const auto decision = sam::GetSysRights(user, rightsAnswer()).value_or(sam::SysRights());
    LOG(logger, DEBUG, "isUserAllowedLogin %s %u(visible:%d)", getUnixName(user).c_str(),
        decision.rights, decision.visible);
    record(user, decision);
    user[PN::ZORV_SYSRIGHTSFROMUSERGROUPS] = user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0) > 0;
    if (groupsAreFresh) stamp(user);
}

bool isOwnComputer(const ADObject& user) {
    return user.category() == PN::AD_CATEGORY_COMPUTER &&
           equalNoCase(user.getString(PN::AD_SAMACCOUNTNAME), machineAccountName()) &&
           equalNoCase(DN::domainFromDN(user.dn()), joinedDomainName());
}

void decide(const ADObject& user, CacheOps ops) {
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    if (!zones->isHierarchical())
        decideWithoutRoles(user, *zones, ops);
    else if (isOwnComputer(user))
        record(user, {NORMAL_LOGIN, true});
    else
        decideFromRoles(user, ops);
}

class RefreshUserSysrights final : public QueueAble {
public:
    RefreshUserSysrights(const std::string& name, const Guid& guid)
        : m_guid(guid),
          m_key(VS("RefreshUserSysrights: %s (GUID:%s) ", name.c_str(), guid.toString().c_str())) {}

    std::string_view getKey() const override { return m_key; }
    bool allowDeDup() const override { return true; }
    bool keepQueuedDuplicate(Clock::Monotonic) const override { return true; }

    void run() override {
        const ScopedThreadFlag background(threadWork().backgroundRefresh);
        ADObject user = dcCache().fetch(m_guid);
        if (isUsable(user) && isUserObject(user)) {
            fetchGroups(user, FORCED);
            // Meanwhile the thread that asked for this refresh has stored its own decision.
            user = dcCache().fetch(m_guid);
        }
        if (!isUsable(user))
            LOG(logger, DEBUG, "Can't find GUID %s in cache. Skipping user's sysrights update.",
                m_guid.toString().c_str());
        else if (!isUserObject(user))
            LOG(logger, DEBUG, "Not a user category object (%s), nothing to refresh.",
                user.category().c_str());
        else
            refresh(user);
        LOG(logger, DEBUG, "Background sysrights and group members refresh finished");
    }

private:
    static constexpr CacheOps FORCED = defaultOps | CacheOps::forced;

    static void refresh(const ADObject& user) {
        LOG(logger, DEBUG, "Force user %s to refresh group member and sysrights.",
            user.dn().c_str());
        const auto before = std::pair(rightsOf(user), wasDecidedVisible(user));
        getUserAccess(user, FORCED);
        std::vector<std::string> changed{PN::ZORV_SYSRIGHTS, PN::ZORV_SYSRIGHTSACQUIRED,
                                         PN::ZORV_SYSRIGHTSFROMUSERGROUPS, PN::ZORV_ZONEVISIBLE};
        // The Unix identity and the shell follow from the decision, and only a new preparation of
        // the user brings back what the former decision took away.
        const bool hasChanged = before != std::pair(rightsOf(user), wasDecidedVisible(user));
        if (hasChanged) {
            expireNoLaterThan(user, wallSeconds());
            changed.push_back(PN::ZORV_OBJECTEXPIRETIME);
        }
        dcCache().storeUpdateAttrs(user, changed, ZorvCache::Indexes::keep);
        // Whoever was invisible has negative entries under his Unix name and id. They are replaced
        // when the user is stored with these. A further identity can't be read by its key.
        if (hasChanged && cacheKey(user) == user.guid())
            find(user.guid(), *getUserAttributes(), defaultOps);
    }

    const Guid m_guid;
    const std::string m_key;
};

}  // namespace

void getUserAccess(const ADObject& user, CacheOps ops) {
    LOG(logger, DEBUG, "getUserAccess: user=%s cacheOps=0x%x", user.dn().c_str(), bitsOf(ops));
    if (decisionIsFresh(user, ops)) return;
    try {
        decide(user, ops);
        reloadRolesOfMovedUser(user);
    } catch (const ZORVException& error) {
        if (!hasAccessDecision(user)) throw;
        LOG(logger, DEBUG, "Keeping the last access decision for %s: %s", user.dn().c_str(),
            error.what());
    }
}

bool hasAccessDecision(const ADObject& user) {
    return user.hasValue(PN::ZORV_ZONEVISIBLE) && user.hasValue(PN::ZORV_SYSRIGHTS);
}

bool hasLoginRights(const ADObject& user) {
    return wasDecidedVisible(user) && (rightsOf(user) & ANY_LOGIN) != 0;
}

bool isUserVisible(const ADObject& user, CacheOps ops) {
    if (threadWork().bulkFillInProgress) return true;
    getUserAccess(user, ops);
    return wasDecidedVisible(user);
}

bool isUserAllowedLogin(const ADObject& user, CacheOps ops) {
    getUserAccess(user, ops);
    return hasLoginRights(user);
}

sam::Answer rightsAnswer() {
    return threadWork().bulkFillInProgress ? sam::Answer::quick : sam::Answer::exact;
}

bool scheduleRefreshUserSysrights(const ADObject& user) {
    const auto queue = getTimeQueue(PN::BG_SECOND);
    if (!queue) return false;
    const std::string name = getWinKerberosName(user);
    const Guid guid = cacheKey(user);
    LOG(logger, DEBUG, "schedule to refresh user's sysrights: %s (GUID:%s)", name.c_str(),
        guid.toString().c_str());
    markDecisionAsProvisional(user);
    try {
        queue->post(std::make_shared<RefreshUserSysrights>(name, guid));
        return true;
    } catch (const EndOfFileException&) {
    } catch (const std::exception& error) {
        LOG(logger, WARN, "schedule user's sysright update failed: %s", error.what());
    }
    return false;
}

ADObjectList batchFetchUsers(const BindingPtr& binding, const std::vector<std::string>& dns,
                             CacheOps ops) {
    if (dns.empty()) return {};
    const std::string filter = anyOf(dns, [](const std::string& dn) {
        return "(distinguishedName=" + DN::escapeLDAPString(DN::dnFromExtendedDN(dn)) + ")";
    });
    ProfileBatch profiles;
    try {
        std::vector<std::string> names;
        for (const ADObject& user : binding->ADHealingBinding::search(
                 {.filter = filter, .attributes = {PN::AD_OBJECTSID}}))
            names.push_back(DN::extendedDN(user.guid(), user.sid(), user.dn()));
        profiles.read(names, binding, ops, ExtType::user);
    } catch (const ZORVException& error) {
        // The batch only spares each user searches of its own.
        LOG(logger, DEBUG, "Can't read the profiles in a batch: %s", error.what());
    }
    const ADObjectList users =
        binding->search({.filter = filter, .attributes = *getUserAttributes()}, ops);
    LOG(logger, DEBUG, "%zu users found", users.size());
    return users;
}

}  // namespace zorv
