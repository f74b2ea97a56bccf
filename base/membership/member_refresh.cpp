// When a group's members are fetched, and on which thread.

#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/sid_domains.h"
#include "base/directory/thread_work.h"
#include "base/foundation/dn.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/membership/group_members.h"
#include "base/membership/group_type.h"
#include "base/membership/member_lists.h"
#include "base/users/attribute_lists.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger(GROUP_LOG);

bool hasExpiredMembers(const ADObject& group, CacheOps ops, MemberSide side) {
    ObjectHelper* helper = helperForCategory(AD_GROUP_CATEGORY);
    return !helper || helper->expiredMembers(group, ops, side) ||
           mayFindMissingMembers(group, side);
}

// Reads the group from the cache when it runs, so that it sees the state of that moment.
class RefreshMembers final : public RandomDelayQueueAble {
public:
    RefreshMembers(const ADObject& group, CacheOps ops)
        : m_guid(cacheKey(group)),
          m_key(VS("MemberRefresh: %s ops:0x%x", group.dn().c_str(), bitsOf(ops))),
          m_ops(ops) {}

    std::string_view getKey() const override { return m_key; }
    bool allowDeDup() const override { return true; }
    bool keepQueuedDuplicate(Clock::Monotonic) const override { return true; }

    void run() override {
        LOG(logger, DEBUG, "Background group members refresh start");
        const ADObject group = dcCache().fetch(m_guid);
        if (isDue(group)) refresh(group);
        LOG(logger, DEBUG, "Background group members refresh finished");
    }

private:
    bool isDue(const ADObject& group) const {
        if (!isUsable(group))
            LOG(logger, DEBUG, "Can't find GUID %s in cache. Skipping member update.",
                m_guid.toString().c_str());
        else if (!(groupTypeOf(group) & GROUP_TYPE_SECURITY))
            LOG(logger, INFO, "Group '%s' was skipped because this is a distribution group",
                group.dn().c_str());
        else if (!hasExpiredMembers(group, m_ops, sideOf(m_ops)))
            LOG(logger, DEBUG, "BG member refresh for %s skipped: no longer expired",
                group.dn().c_str());
        else
            return true;
        return false;
    }

    void refresh(const ADObject& group) const {
        const MemberFetch outcome = refreshGroupUsers(group, m_ops);
        LOG(logger, DEBUG, "refreshGroupUsers: rebuilt %d", outcome == MemberFetch::rebuilt);
    }

    const Guid m_guid;
    const std::string m_key;
    const CacheOps m_ops;
};

void refreshBehind(Gate* gate, const ADObject& group, CacheOps ops) {
    constexpr std::chrono::minutes LONGEST_WAIT(2);
    try {
        const Gate::Pass pass = gate ? gate->enter(Deadline::after(LONGEST_WAIT)) : nullptr;
        refreshGroupUsers(group, ops);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Not fetching the members of %s: %s", group.dn().c_str(), e.what());
    }
}

ADObject findGroupByDN(const std::string& dn) {
    if (!containsNoCase(dn, "cn=foreignsecurityprincipals"))
        return find(dn, *getGroupAttributes(), defaultOps);
    const std::string name = upper(DN::cnFromDn(DN::dnFromExtendedDN(dn)));
    const SID sid(name);
    if (sid.empty() || !isForeignSid(sid)) return nullptr;
    LOG(logger, DEBUG, "trying fetch by sid %s", name.c_str());
    return find(sid, *getGroupAttributes(), defaultOps);
}

}  // namespace

MemberState _chkMemberRefresh(const ADObject& group, CacheOps ops, MemberSide side) {
    const auto answer = [&](MemberState state, const char* reason) {
        LOG(logger, DEBUG, "ChkMemberRefresh %s: %s (%s)", group.dn().c_str(), reason,
            side == MemberSide::directory ? "AD" : "UNIX");
        return state;
    };
    if (group.category().empty()) return answer(MemberState::missing, "Partial object");
    ADObjAssert(group, group.category() == AD_GROUP_CATEGORY,
                "group.category() == AD_GROUP_CATEGORY");
    if (group.hasValue(PN::ZORV_FAKEOBJECT) ||
        (side == MemberSide::unixNames && group.getBool(PN::ZORV_MEMBERSHIPOVER, false)))
        return MemberState::upToDate;
    if (!hasMemberList(group, side)) return answer(MemberState::missing, "no members");
    if (hasExpiredMembers(group, ops, side)) return answer(MemberState::expired, "expired");
    return MemberState::upToDate;
}

bool scheduleMemberRefresh(const ADObject& group, CacheOps ops) {
    const auto queue = getTimeQueue(PN::BG_SECOND);
    if (!queue) return false;
    try {
        queue->post(std::make_shared<RefreshMembers>(group, ops));
        return true;
    } catch (const EndOfFileException&) {
        return false;
    } catch (const std::exception& e) {
        LOG(logger, ERROR, "scheduleMemberRefresh: %s", e.what());
        return false;
    }
}

// Fetches the lists, unless the automatic schema supplies them.
static MemberFetch fetchUnlessInScope(const ADObject& group, CacheOps ops) {
    if (getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->isInSearchScope(group))
        return MemberFetch::notApplicable;
    return fetchGroupUsers(group, ops);
}

MemberFetch refreshGroupUsers(const ADObject& group, CacheOps ops) {
    try {
        return fetchUnlessInScope(group, ops);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "refreshGroupUsers %s: failed. Try again later: %s", group.dn().c_str(),
            e.what());
        return MemberFetch::couldNotAsk;
    }
}

bool checkMembershipRefresh(const ADObject& group, CacheOps ops, MemberSide side, Gate* gate) {
    const MemberState state = _chkMemberRefresh(group, ops, side);
    if (state == MemberState::upToDate) return true;
    if (state == MemberState::expired && scheduleMemberRefresh(group, ops))
        LOG(logger, DEBUG, "checkGroupMembership: returning group's members from cache %s",
            group.dn().c_str());
    else
        refreshBehind(gate, group, ops);
    return hasMemberList(group, side);
}

ADObject fetchGroupMembersDN(const std::string& dn, CacheOps ops) {
    // The loader of the roles calls this, and a member's shell would depend on those very roles.
    const ScopedThreadFlag partialUsers(threadWork().bulkFillInProgress);
    LOG(logger, DEBUG, "fetchGroupMembersDN %s cacheOps %x", dn.c_str(), bitsOf(ops));
    const ADObject group = findGroupByDN(dn);
    if (!isUsable(group)) {
        LOG(logger, DEBUG, "fetchGroupMembersDN group %s not found", dn.c_str());
        return group;
    }
    if (group.category() != AD_GROUP_CATEGORY) {
        LOG(logger, DEBUG, "fetchGroupMembersDN %s is not a group", dn.c_str());
        return nullptr;
    }
    const auto isFresh = [&](MemberSide side) {
        return _chkMemberRefresh(group, ops, side) == MemberState::upToDate;
    };
    if (isFresh(sideOf(ops)) && isFresh(MemberSide::directory)) return group;

    LOG(logger, DEBUG,
        "fetchGroupMembersDN group \"%s\" member attribute require refresh. CacheOps:%x",
        dn.c_str(), bitsOf(ops));
    std::string domain;
    try {
        if (fetchUnlessInScope(group, ops) != MemberFetch::couldNotAsk) return group;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "fetchGroupMembersDN %s: %s", dn.c_str(), e.what());
        domain = e.domain();
    }
    if (!hasMemberList(group, sideOf(ops))) throwMembersUnknown(group, domain);
    return group;
}

}  // namespace zorv
