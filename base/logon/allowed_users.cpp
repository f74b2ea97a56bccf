#include "base/logon/allowed_users.h"

#include "base/domains/domain_queries.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/membership/group_members.h"
#include "base/membership/member_lists.h"
#include "base/nameservice/population.h"
#include "base/nameservice/session_data.h"
#include "base/users/find.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr std::string_view ALL_ZONE_USERS = "all@zone";

// The users that one list of users and one list of groups name.
class NamedUsers final {
public:
    NamedUsers(const UserListKeys& keys, const char* operation) : m_operation(operation) {
        attempt("list", keys.users, [&] { addUsers(*Props().getTrustedValueList(keys.users)); });
        attempt("list", keys.groups, [&] { addGroups(*Props().getTrustedValueList(keys.groups)); });
    }

    const std::set<Guid>& guids() const { return m_guids; }
    // False when a list could not be read or the directory could not be asked for a name.
    bool isComplete() const { return m_complete; }

private:
    template <class Step>
    void attempt(const char* kind, const std::string& name, Step step) {
        try {
            step();
        } catch (const ZORVException& e) {
            LOG(logger, ERROR, "%s skipped for %s '%s': %s", m_operation, kind, name.c_str(),
                e.what());
            // A blocked name stands for no user on this host, so the list is still complete.
            if (!isBlockedName(e)) m_complete = false;
        }
    }

    bool add(const ADObject& user) {
        if (isUsable(user)) m_guids.insert(user.guid());
        return isUsable(user);
    }
    void addUsers(const ValueList& names);
    void addGroups(const ValueList& names);
    void addMembers(const std::string& groupName);
    void addAllZoneUsers();

    const char* const m_operation;
    std::set<Guid> m_guids;
    bool m_complete = true;
};

void NamedUsers::addUsers(const ValueList& names) {
    for (const std::string& name : names)
        attempt("user", name, [&] {
            if (!add(findUserByName(name)))
                LOG(logger, WARN, "Unable to %s for user '%s': user was not found", m_operation,
                    name.c_str());
        });
}

void NamedUsers::addGroups(const ValueList& names) {
    for (const std::string& name : names)
        attempt("group", name,
                [&] { name == ALL_ZONE_USERS ? addAllZoneUsers() : addMembers(name); });
}

void NamedUsers::addMembers(const std::string& groupName) {
    const ADObject group = findGroupByName(groupName, PrivateGroups::include);
    if (!isUsable(group)) {
        LOG(logger, WARN, "Unable to %s for members of group '%s': group was not found",
            m_operation, groupName.c_str());
        return;
    }
    // The prevalidation runs on the queue that refreshes expired lists, which would be too late.
    if (_chkMemberRefresh(group, defaultOps, MemberSide::unixNames) == MemberState::expired)
        refreshGroupUsers(group, defaultOps);
    if (!checkMembershipRefresh(group, defaultOps))
        throw BaseException("its members cannot be looked up", result::NETWORK_ERROR);
    constexpr CacheOps MEMBER_OPS = without(refreshOps, CacheOps::store);
    for (const std::string& member : group[PN::ZORV_MEMBERS])
        attempt("user", member, [&] {
            if (!add(findUserByUnixName(member, MEMBER_OPS)))
                LOG(logger, WARN, "Unable to %s for %s in group '%s': user was not found",
                    m_operation, member.c_str(), groupName.c_str());
        });
    requireAllMembers(group, MemberSide::unixNames);
}

void NamedUsers::addAllZoneUsers() {
    m_complete &= loadedZoneHierarchy()->isComplete();
    // An expired list too would be refreshed only after the prevalidation.
    populateCache(DSObjectType_User);
    SessionData session;
    for (ADObject user(nullptr); !(user = session.nextItem(DSObjectType_User)).isNull();)
        if (user.hasValue(PN::ZORV_UNIXNAME)) add(user);
}

}  // namespace

std::set<Guid> getAllowedUsers(const UserListKeys& allow, const UserListKeys& deny,
                               const std::set<Guid>& last, const char* operation) {
    const NamedUsers allowed(allow, operation);
    const NamedUsers denied(deny, "find denied user");
    std::set<Guid> users = allowed.guids();
    if (!allowed.isComplete()) users.insert(last.begin(), last.end());
    std::erase_if(users, [&](const Guid& user) {
        return denied.guids().contains(user) || (!denied.isComplete() && !last.contains(user));
    });
    return users;
}

}  // namespace zorv
