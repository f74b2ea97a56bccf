#include "base/access/pam_lists.h"

#include <algorithm>
#include <exception>

#include "base/directory/bindings.h"
#include "base/directory/deferred_failure.h"
#include "base/domains/closed_domains.h"
#include "base/domains/domain_list.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/user_names.h"
#include "base/membership/group_members.h"
#include "base/membership/in_group.h"
#include "base/membership/user_groups.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("daemon.nss_utils");

bool isPrimaryGroup(const ADObject& group, const ADObject& user) {
    const bool originalGid = group.hasValue(PN::ZORV_OVERRIDDENID) &&
                             Props().getBool(PN::NSS_PASSWD_OVERRIDE_GID_OVERRIDDEN_IGNORE, false);
    const auto gid = getUnixId(group, originalGid ? PN::ZORV_OVERRIDDENID : PN::ZORV_GID);
    return gid && gid == getUnixId(user, PN::ZORV_GID);
}

// Whether the SID is from a domain that this host knows and may ask.
bool isFromOpenDomain(const SID& sid) {
    return sid.isWellKnown() || sid.domainSID() == requireJoinedDomain()->domainSid ||
           getDomainList()->find(sid.domainSID());
}

// Returns the SID of a group that is not served because the configuration excludes its domain. Our
// zones and the global catalog know it too. Returns an empty SID when there is no such group, and
// nothing when only the excluded domain could tell.
std::optional<SID> findExcludedGroup(const std::string& name) {
    for (const ExtSchemaPtr& zone : loadedZoneHierarchy()->schemas()) {
        if (!zone->usesExtensionObjects()) continue;
        const ADObject profile = zone->findExtByName(name, AD_GROUP_CATEGORY, defaultOps);
        if (!isUsable(profile)) continue;
        const std::string target = zone->getTargetDN(profile);
        return target.starts_with("<SID=") ? SID::fromExtendedDN(target) : SID();
    }
    // "account@domain" or "domain/container/account". `parseName` doesn't know excluded domains.
    const bool isCanonical = name.find('/') != name.npos;
    const size_t split = name.rfind(isCanonical ? '/' : '@');
    if (split == name.npos) return SID();
    const std::string account = isCanonical ? name.substr(split + 1) : name.substr(0, split);
    const std::string domain = isCanonical ? substringBefore(name, "/") : name.substr(split + 1);
    if (!isClosedDomain(domain) || isTrustGone(domain)) return SID();
    const BindingPtr catalog = openCatalog();
    if (!catalog) return std::nullopt;
    const ADObjectList found = catalog->search(
        {.filter =
             "(&(objectCategory=group)(sAMAccountName=" + DN::escapeLDAPString(account) + "))",
         .attributes = {PN::AD_OBJECTCATEGORY, PN::AD_OBJECTSID}},
        defaultOps | CacheOps::unprepared);
    const auto group = std::ranges::find_if(found, [&](const ADObject& each) {
        return equalNoCase(DN::domainFromDN(each.dn()), domain);
    });
    return group == found.end() ? SID() : group->sid();
}

// Whether the user's own list of groups has the one that `name` names, which isn't served. Also
// true when it may have it.
bool isInExcludedGroup(const std::string& name, const ADObject& user) {
    const auto hasOnlyOpenGroups = [&] {
        return std::ranges::all_of(user[PN::ZORV_GROUPSIDLIST], [](const std::string& sid) {
            return isFromOpenDomain(SID(sid));
        });
    };
    // Most users need no search, and no controller.
    if (groupsAreKnown(user) && hasOnlyOpenGroups()) return false;
    const std::optional<SID> group = findExcludedGroup(name);
    // A group of an open domain is not served because it was deleted.
    if (group && (group->empty() || isFromOpenDomain(*group))) return false;
    fetchGroups(user, defaultOps);
    requireGroups(user);
    return group ? hasValue(user, PN::ZORV_GROUPSIDLIST, group->toMSString())
                 : !hasOnlyOpenGroups();
}

// Returns whether the user belongs to the group that `name` names.
bool isInNamedGroup(const std::string& name, const ADObject& user, ListEffect effect,
                    Membership membership) {
    const ADObject group = findGroupByName(name, PrivateGroups::exclude);
    if (!isUsable(group)) {
        LOG(logger, DEBUG, "Group not found: %s", name.c_str());
        getZoneHierarchy()->requireAllZones(name);
        return effect == ListEffect::refuses && membership == Membership::any &&
               excludesDomains() && isInExcludedGroup(name, user);
    }
    if (isPrimaryGroup(group, user)) return true;
    if (membership == Membership::primaryGroupOnly) return false;
    if (group.getBool(PN::ZORV_MEMBERSHIPOVER, false))
        return hasValue(group, PN::ZORV_MEMBERS, user.getString(PN::ZORV_UNIXNAME));
    return isInGroup(
        user, group,
        effect == ListEffect::admits ? NestedDistribution::ignored : NestedDistribution::counts);
}

// Whether a group of this name can only be one of the joined domain.
bool namesOwnGroup(const std::string& name) {
    // "domain/container/account"
    const bool isCanonical = name.find('/') != name.npos;
    const std::string domain = isCanonical ? substringBefore(name, "/") : parseName(name).domain;
    return domain.empty() || equalNoCase(domain, requireJoinedDomain()->domain);
}

// A list of users and a list of groups that belong together.
class PamList final {
public:
    PamList(const char* usersKey, const char* groupsKey, ListEffect effect)
        : m_usersKey(usersKey),
          m_groupsKey(groupsKey),
          m_effect(effect),
          m_users(Props().getTrustedValueList(usersKey)),
          m_groups(Props().getTrustedValueList(groupsKey)) {}

    bool empty() const { return m_users->empty() && m_groups->empty(); }

    // The key of the list that has the user; null when neither has.
    const char* find(const ADObject& user) const {
        if (isUserInList(*m_users, user.getString(PN::ZORV_UNIXNAME), getWinKerberosName(user)))
            return m_usersKey;
        return IsUserInGroup(*m_groups, user, m_effect) ? m_groupsKey : nullptr;
    }

private:
    const char* m_usersKey;
    const char* m_groupsKey;
    ListEffect m_effect;
    ValueListPtr m_users;
    ValueListPtr m_groups;
};

std::string describe(const ADObject& user) {
    return VS("User [name:%s, upn:%s]", user.getString(PN::ZORV_UNIXNAME).c_str(),
              getWinKerberosName(user).c_str());
}

bool passesAllowList(const PamList& allowed, const ADObject& user) {
    const char* key = allowed.find(user);
    if (key)
        LOG(logger, DEBUG, "%s is a member of %s. User allowed.", describe(user).c_str(), key);
    else
        LOG(logger, DEBUG, "%s is not a member of %s or %s. User rejected.", describe(user).c_str(),
            PN::PAM_ALLOW_USERS, PN::PAM_ALLOW_GROUPS);
    return key != nullptr;
}

bool passesDenyList(const PamList& denied, const ADObject& user) {
    const char* key = denied.empty() ? nullptr : denied.find(user);
    if (key)
        LOG(logger, DEBUG, "%s is a member of %s. User rejected.", describe(user).c_str(), key);
    return key == nullptr;
}

}  // namespace

std::optional<bool> askPamLists(const ADObject& user) {
    try {
        const PamList allowed(PN::PAM_ALLOW_USERS, PN::PAM_ALLOW_GROUPS, ListEffect::admits);
        if (!allowed.empty()) return passesAllowList(allowed, user);
        return passesDenyList({PN::PAM_DENY_USERS, PN::PAM_DENY_GROUPS, ListEffect::refuses}, user);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "%s caught while validating user group", error.what());
        return std::nullopt;
    }
}

bool IsUserAllowed(const ADObject& user) { return askPamLists(user).value_or(false); }

bool isUserInList(const std::vector<std::string>& list, std::string_view unixName,
                  std::string_view kerberosName) {
    return std::ranges::any_of(list, [&](std::string_view item) {
        if (!item.empty() && item == unixName) return true;
        const size_t at = item.find('@');
        return at != item.npos &&
               std::string(item.substr(0, at)) + upper(item.substr(at)) == kerberosName;
    });
}

bool IsUserInGroup(const std::vector<std::string>& groups, const ADObject& user, ListEffect effect,
                   Membership membership) {
    std::exception_ptr failure;
    for (const std::string& name : groups) {
        try {
            if (isInNamedGroup(name, user, effect, membership)) return true;
        } catch (const ZORVException& error) {
            LOG(logger, DEBUG, "Cannot tell whether %s is in %s: %s", user.dn().c_str(),
                name.c_str(), error.what());
            // An administrator has blocked this domain, so nobody is admitted for its sake.
            if (effect == ListEffect::refuses || !isBlockedName(error))
                failure = std::current_exception();
        }
    }
    if (failure) std::rethrow_exception(failure);
    return false;
}

bool refreshListedGroup(const std::string& name) {
    ADObject group = findGroupByName(name, PrivateGroups::include);
    // That there is no such group must be known in an outage, or a deny list refuses everybody. The
    // sweep removes old negative entries, so this one is renewed each time.
    // A name in another domain isn't: when that is down, a renewal would only lose the entry.
    if (!isUsable(group) && namesOwnGroup(name))
        group = findGroupByName(name, PrivateGroups::include, refreshOps);
    if (!isUsable(group)) return false;
    refreshGroupUsers(group, refreshOps);
    return true;
}

void RefreshPamControlGroups() {
    DeferredFailure failure;
    for (const char* key : {PN::PAM_ALLOW_GROUPS, PN::PAM_DENY_GROUPS}) {
        const ValueListPtr names = Props().getValueList(key);
        for (const std::string& name : *names) {
            LOG(logger, TRACE, "Refresh PAM allow/deny group: %s", name.c_str());
            try {
                if (!refreshListedGroup(name))
                    LOG(logger, WARN, "Invalid group name %s in pam.allow or pam.deny property.",
                        name.c_str());
            } catch (const ZORVException&) {
                failure.keepCurrent();
            }
        }
    }
    failure.rethrow();
}

}  // namespace zorv
