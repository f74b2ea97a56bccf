#include "base/users/group_helper.h"

#include "base/domains/name_parsing.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/override_list.h"
#include "base/zones/ext_attr_map.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.group");

constexpr std::string_view REQUIRED_ATTRIBUTES[] = {PN::ZORV_UNIXNAME, PN::ZORV_GID};
constexpr std::string_view INHERITABLE[] = {PN::ZORV_UNIXNAME, PN::ZORV_GID, PN::ZORV_REQUIRED};
constexpr std::string_view OVERRIDE_MARKS[] = {PN::ZORV_UNIXNAMEOVER, PN::ZORV_MEMBERSHIPOVER,
                                               PN::ZORV_OVERRIDDENNAME, PN::ZORV_OVERRIDDENID};

// The attributes that a fresh copy takes over from the cached copy. NESTED_GROUPS are taken over
// only while the group's uSNChanged is the same.
constexpr std::string_view NESTED_GROUPS[] = {PN::ZORV_SUBGROUPS, "_GroupUsns", "_UnixGroupUsns"};
constexpr std::string_view DIRECTORY_MEMBERS[] = {
    PN::ZORV_MEMBERSDN,      PN::ZORV_MEMBERSOVRD,        PN::ZORV_EXPANDEDADMEMBERS,
    "_DistributionMembers",  PN::ZORV_MEMBERSHIPACQUIRED, PN::AD_MEMBER,
    "_MissingMemberDomains", "_OtherDomainsGroups"};
constexpr std::string_view UNIX_MEMBERS[] = {PN::ZORV_MEMBERS, PN::ZORV_MEMBERSHIPOVER,
                                             PN::ZORV_UNIXMEMBERSHIPACQUIRED,
                                             "_UnixMissingMemberDomains"};

// The AIX attributes, when the configuration lets parent zones pass them on.
std::vector<std::string_view> inheritedExtendedAttrs() {
    if (!Props().getBool(PN::AIX_GROUP_INHERIT_ATTRS, false)) return {};
    const std::vector<std::string>& names = ExtAttrMap::aixGroupAttrs().attributeNames();
    return {names.begin(), names.end()};
}

// A security group has the highest bit of "groupType" set.
bool isSecurityGroup(const ADObject& group) { return group.getInt(PN::AD_GROUPTYPE, 0) < 0; }

bool hasMemberOverride(const ADObject& group) {
    return group.getBool(PN::ZORV_MEMBERSHIPOVER, false);
}

void genNtlmName(const ADObject& group) {
    if (group.hasValue(PN::ZORV_NTLMNAME)) return;
    const std::string account = group.getString(PN::AD_SAMACCOUNTNAME);
    const std::string domain = DN::domainFromDN(group.dn());
    const std::string ntlmDomain = ntlmDomainMap().getNtlmDomain(domain);
    if (account.empty())
        LOG(logger, DEBUG, "Missing group attribute(s): SAM= DN=%s", group.dn().c_str());
    else if (ntlmDomain.empty())
        LOG(logger, DEBUG, "Group's NTLM domain name unknown: DN=%s Domain=%s", group.dn().c_str(),
            domain.c_str());
    else if (isNtlmBlocked(ntlmDomain))
        LOG(logger, DEBUG, "Group's NTLM domain name (%s) is blocked", ntlmDomain.c_str());
    else
        group[PN::ZORV_NTLMNAME] = ntlmDomain + getNtlmSeparator() + account;
}

void preserveMembersAttr(const ADObject& fresh, const ADObject& previous) {
    if (!fresh.adUsnChanged(previous)) {
        if (!previous.hasValue(PN::ZORV_SUBGROUPS))
            copyAttrIfAbsent(fresh, previous, PN::ZORV_COMPUTERS);
        copyAttrsIfAbsent(fresh, previous, NESTED_GROUPS);
    }
    copyAttrsIfAbsent(fresh, previous, DIRECTORY_MEMBERS);
    if (!hasMemberOverride(fresh) && !hasMemberOverride(previous))
        copyAttrsIfAbsent(fresh, previous, UNIX_MEMBERS);
}

}  // namespace

GroupObjectHelper::GroupObjectHelper()
    : UnixObjectHelper({.category = AD_GROUP_CATEGORY,
                        .className = "GroupObjectHelper",
                        .idAttribute = PN::ZORV_GID,
                        .requiredAttributes = REQUIRED_ATTRIBUTES,
                        .idIndex = *new GuidIndex("gid"),
                        .nameIndex = *new GuidIndex("gname")},
                       "group") {}

GroupObjectHelper& GroupObjectHelper::instance() {
    static auto& helper = *new GroupObjectHelper;
    return helper;
}

void GroupObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    if (fresh.isNegative() || fresh.hasValue(PN::ZORV_FAKEOBJECT)) return;
    const bool replaces = isUsable(previous);
    if (isSecurityGroup(fresh)) {
        LOG(logger, DEBUG, "prepare %s, cacheOps %x, new usn %s, old usn %s", fresh.dn().c_str(),
            bitsOf(ops), fresh.getString(PN::AD_USNCHANGED).c_str(),
            replaces ? previous.getString(PN::AD_USNCHANGED).c_str() : "none");
        fresh.erase(PN::ZORV_OBJECTEXPIRETIME);
        extendAs(ExtType::group, fresh, ops);
        genNtlmName(fresh);
        preserveLocalAttrs(fresh, previous, ops);
    }
    fresh.setIndexed(replaces && previous.isIndexed() && !indexChanged(previous, fresh));
}

void GroupObjectHelper::preserveLocalAttrs(const ADObject& fresh, const ADObject& previous,
                                           CacheOps) {
    if (isUsable(previous)) preserveMembersAttr(fresh, previous);
}

const char* GroupObjectHelper::whyMembersExpired(const ADObject& group, time_t acquired,
                                                 CacheOps ops) const {
    const int64_t expireAge =
        Props().getTime(PN::QUORAD_CACHE_EXPIRES_GROUP_MEMBERSHIP, 's', getExpireAge());
    const int64_t age = wallSeconds() - acquired;
    if (expireAge < 0) return "caching disabled";
    if (acquired == 0) return "first time";
    if (mustRefresh(group) || mustRefreshBasedOnTime(acquired)) return "purgell";
    if (isFromFuture(acquired)) return "from the future";
    if (has(ops, CacheOps::forced) && age > getRefreshAge()) return "user forced";
    return age > expireAge ? "expired" : nullptr;
}

bool GroupObjectHelper::expiredMembers(const ADObject& group, CacheOps ops, MemberSide side) {
    const bool directory = side == MemberSide::directory;
    const time_t acquired = group.getUnixTime(
        directory ? PN::ZORV_MEMBERSHIPACQUIRED : PN::ZORV_UNIXMEMBERSHIPACQUIRED, 0);
    const char* reason = whyMembersExpired(group, acquired, ops);
    if (reason)
        LOG(logger, TRACE, "Group expired members: %s (%s)", reason, directory ? "AD" : "UNIX");
    return reason != nullptr;
}

bool GroupObjectHelper::mergeInheritableAttrs(const ADObject& target, const ADObject& source) {
    const bool complete = inherit(target, source, INHERITABLE);
    return inherit(target, source, inheritedExtendedAttrs()) && complete;
}

void GroupObjectHelper::removeRequiredAttrs(const ADObject& group) {
    // Without its mark, an override's list of members would pass for the directory's.
    if (hasMemberOverride(group)) eraseAttrs(group, UNIX_MEMBERS);
    eraseAttrs(group, INHERITABLE);
    eraseAttrs(group, OVERRIDE_MARKS);
    eraseAttrs(group, inheritedExtendedAttrs());
}

bool GroupObjectHelper::hasRequiredAttrs(const ADObject& group) {
    return missingRequiredAttrs(group).empty();
}

bool GroupObjectHelper::isUnixName(std::string_view key) const {
    return UnixObjectHelper::isUnixName(key) && key.find('/') == key.npos;
}

std::vector<std::string> GroupObjectHelper::directoryKeys(const ADObject& group,
                                                          bool withUpn) const {
    std::vector<std::string> keys;
    if (group.hasValue(PN::AD_CANONICALNAME)) keys.push_back(group.getString(PN::AD_CANONICALNAME));
    if (const std::string account = qualifiedAccountName(group); !account.empty()) {
        keys.push_back(samKey(account));
        if (withUpn) keys.push_back(upnKey(account));
    }
    return keys;
}

std::string GroupObjectHelper::aliasOf(const std::string& name) const {
    return OverrideGroupAlias(name);
}

std::string GroupObjectHelper::aliasOf(uint32_t gid) const { return OverrideGroupAlias(gid); }

ADObject GroupObjectHelper::findByADName(const std::string& name, CacheOps ops) const {
    return findGroupByADName(name, ops);
}

}  // namespace zorv
