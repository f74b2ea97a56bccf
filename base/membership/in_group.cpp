#include "base/membership/in_group.h"

#include "base/directory/bindings.h"
#include "base/directory/find.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/sid_domains.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/membership/group_members.h"
#include "base/membership/group_type.h"
#include "base/membership/member_lists.h"
#include "base/membership/user_groups.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

enum class Listed { no, yes, throughDistributionGroup, unknown };

time_t acquired(const ADObject& object) {
    return object.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0);
}

// Returns an empty SID when the user object doesn't tell.
SID primaryGroupOf(const ADObject& user) {
    SID group = user.sid();
    const unsigned rid = user.getUInt(PN::AD_PRIMARYGROUPID, 0);
    if (group.empty() || rid == 0) return {};
    group.setRid(rid);
    return group;
}

bool hasFreshMembers(const ADObject& group) {
    return _chkMemberRefresh(group, defaultOps, MemberSide::directory) == MemberState::upToDate;
}

// Fetching the members once is cheaper than fetching the groups of each of many users.
void provideMembers(const ADObject& group) {
    if (!threadWork().readsManyUsers || !isConnected() || hasFreshMembers(group)) return;
    try {
        fetchGroupUsers(group, defaultOps | CacheOps::unprepared);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Going by the users' own groups, since %s has no members: %s",
            group.dn().c_str(), e.what());
    }
}

// Whether the last list of members counts, however old it is. Those of a group in the forest of the
// user do while the user's groups can't be read either.
bool isLastListUsed(const ADObject& group, const ADObject& user) {
    return !isConnected() ||
           (user.hasValue(KNOWN_GROUPS_ACQUIRED) && !expiredGroup(user, defaultOps) &&
            DN::domainFromDN(group.dn()) == DN::domainFromDN(user.dn()));
}

Listed findMember(const ADObject& group, const ADObject& user) {
    const bool isUsed = isLastListUsed(group, user) ? hasMemberList(group, MemberSide::directory)
                                                    : hasFreshMembers(group);
    if (!isUsed || user.sid().empty()) return Listed::unknown;
    const std::string sid = user.sid().toMSString();
    if (!hasValue(group, PN::ZORV_EXPANDEDADMEMBERS, sid)) return Listed::no;
    return isDistributionMember(group, sid) ? Listed::throughDistributionGroup : Listed::yes;
}

// Whether a controller would put the group into a user's token, from which the user's list comes.
bool isInTokens(const ADObject& group) {
    return !isDistributionGroup(group) && group.sid().hasDomainPrefix();
}

// Whether the user can't be in the group without being on its list of members. The list may lack
// users of other forests, and those whose primary group is nested in the group.
bool wouldBeListed(const ADObject& user, const ADObject& group) {
    if (user.hasValue(PN::ZORV_FAKEOBJECT) ||
        (DN::domainFromDN(user.dn()) != joinedDomainName() && isForeignSid(user.sid())))
        return false;
    if (!group.hasValue(PN::ZORV_SUBGROUPS)) return true;
    const SID primary = primaryGroupOf(user);
    if (primary.empty()) return false;
    const ADObject found = find(primary, *getGroupAttributes(), defaultOps);
    return isUsable(found) && !hasValue(group, PN::ZORV_SUBGROUPS, found.dn());
}

// Whether the list of members puts the user into the group, whatever the user's own groups say.
bool isMemberByList(Listed listed, const ADObject& user, const ADObject& group,
                    NestedDistribution nested) {
    if (listed == Listed::throughDistributionGroup)
        return nested == NestedDistribution::counts || isDistributionGroup(group);
    // When the lists contradict each other, the user has joined or left since one was read.
    return listed == Listed::yes && (!isInTokens(group) || acquired(group) > groupsRead(user));
}

bool isInOwnGroups(const ADObject& user, const ADObject& group, NestedDistribution nested) {
    fetchGroups(user, defaultOps);
    requireGroups(user);
    // Only now it may be known that the user's forest is down, so that the last list counts.
    return hasValue(user, PN::ZORV_GROUPSIDLIST, group.sid().toMSString()) ||
           isMemberByList(findMember(group, user), user, group, nested);
}

}  // namespace

bool isInGroup(const ADObject& user, const ADObject& group, NestedDistribution nested) {
    if (const SID primary = primaryGroupOf(user); !primary.empty() && primary == group.sid())
        return true;
    const std::string sid = group.sid().toMSString();
    const bool inOwnGroups = hasValue(user, PN::ZORV_GROUPSIDLIST, sid);
    const bool areGroupsFresh = groupsAreKnown(user) && !expiredGroup(user, defaultOps);
    if (areGroupsFresh && inOwnGroups) return true;

    if (!areGroupsFresh) provideMembers(group);
    const Listed listed = findMember(group, user);
    if (isMemberByList(listed, user, group, nested)) return true;
    if (areGroupsFresh) return false;

    const bool isOnNoList = (listed == Listed::no || listed == Listed::throughDistributionGroup) &&
                            !inOwnGroups && !mayLackMember(group, user);
    return !(isOnNoList && wouldBeListed(user, group)) && isInOwnGroups(user, group, nested);
}

}  // namespace zorv
