#include "base/users/user_helper.h"

#include <algorithm>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/users/account_state.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/membership_state.h"
#include "base/users/override_list.h"
#include "base/users/password_data.h"
#include "base/zones/ext_attr_map.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

constexpr std::string_view REQUIRED_ATTRIBUTES[] = {
    PN::ZORV_UNIXNAME, PN::ZORV_HOMEDIRECTORY, PN::ZORV_LOGINSHELL, PN::ZORV_GID, PN::ZORV_UID};
constexpr std::string_view GECOS[] = {PN::ZORV_GECOS};

// The AIX and HP-UX attributes, when the configuration lets parent zones pass them on.
std::vector<std::string_view> inheritedExtendedAttrs() {
    std::vector<std::string_view> names;
    if (!Props().getBool(PN::AIX_USER_INHERIT_ATTRS, false)) return names;
    for (const ExtAttrMap* map : {&ExtAttrMap::aixUserAttrs(), &ExtAttrMap::hpuxUserAttrs()})
        names.insert(names.end(), map->attributeNames().begin(), map->attributeNames().end());
    return names;
}

bool hasEmptyNoLoginShell(const ADObject& user) {
    if (user.getInt(PN::ZORV_ZONEVISIBLE, 0) != ZONE_VISIBLE ||
        !user.hasValue(PN::ZORV_SYSRIGHTS) || !noLoginShell().empty())
        return false;
    LOG(logger, DEBUG,
        "User is visible in zone, but NoLogin shell is empty, thus assume the attribute exist.");
    return true;
}

}  // namespace

std::string noLoginShell() { return Props().getProperty(PN::NSS_SHELL_NOLOGIN, "/bin/false"); }

const UnixObjectHelper::Kind& UserObjectHelper::kind() {
    static const Kind kind{.category = AD_USER_CATEGORY,
                           .className = "UserObjectHelper",
                           .idAttribute = PN::ZORV_UID,
                           .requiredAttributes = REQUIRED_ATTRIBUTES,
                           .idIndex = *new GuidIndex("uid"),
                           .nameIndex = *new GuidIndex("uname")};
    return kind;
}

UserObjectHelper::UserObjectHelper(std::string_view ageSuffix)
    : UnixObjectHelper(kind(), ageSuffix) {}

UserObjectHelper& UserObjectHelper::instance() {
    static auto& helper = *new UserObjectHelper("user");
    return helper;
}

bool UserObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    return UnixObjectHelper::expired(cached, ops) ||
           (!has(ops, CacheOps::neverExpire) && isProvisionalDecisionOutdated(cached));
}

void UserObjectHelper::censor(const ADObject& user) { censorUser(user); }

bool UserObjectHelper::mergeInheritableAttrs(const ADObject& target, const ADObject& source) {
    bool complete = inherit(target, source, REQUIRED_ATTRIBUTES);
    if (zoneKind() == ZoneKind::hierarchical) complete &= inherit(target, source, GECOS);
    complete &= inherit(target, source, inheritedExtendedAttrs());
    LOG(logger, DEBUG, "mergeInheritableAttributes: ZORV_USERNAME for %s is %s",
        target.dn().c_str(), target.getString(PN::ZORV_UNIXNAME).c_str());
    return complete;
}

void UserObjectHelper::removeRequiredAttrs(const ADObject& user) {
    eraseAttrs(user, REQUIRED_ATTRIBUTES);
    user.erase(PN::ZORV_USERREALSHELL);
    user.erase(PN::ZORV_UNIXNAMEOVER);
    user.erase(PN::ZORV_OVERRIDDENNAME);
    if (zoneKind() == ZoneKind::hierarchical) eraseAttrs(user, GECOS);
    eraseAttrs(user, inheritedExtendedAttrs());
}

bool UserObjectHelper::hasRequiredAttrs(const ADObject& user) {
    if (user.category() == AD_COMPUTER_CATEGORY) return true;
    return std::ranges::all_of(REQUIRED_ATTRIBUTES, [&](std::string_view attribute) {
        return hasProfileValue(user, attribute) ||
               (attribute == PN::ZORV_LOGINSHELL && hasEmptyNoLoginShell(user));
    });
}

std::vector<std::string> UserObjectHelper::directoryKeys(const ADObject& user, bool withUpn) const {
    std::vector<std::string> keys;
    // The directory's names lead to an account's main identity alone.
    if (user.hasValue(PN::ZORV_ALTKEY)) return keys;
    if (user.isNegative() && user.hasValue(PN::AD_CANONICALNAME))
        keys.push_back(user.getString(PN::AD_CANONICALNAME));
    // A negative entry for the computer "ann" would have the key of the user "ann" and hide that
    // user.
    if (user.isNegative() && user.category() == AD_COMPUTER_CATEGORY &&
        !user.getString(PN::AD_SAMACCOUNTNAME).ends_with('$'))
        return keys;

    if (const std::string account = qualifiedAccountName(user); !account.empty())
        keys.push_back(samKey(account));
    if (withUpn && user.hasValue(PN::AD_USERPRINCIPALNAME))
        keys.push_back(upnKey(user.getString(PN::AD_USERPRINCIPALNAME)));
    return keys;
}

Guid UserObjectHelper::indexOfPreferredAccount(std::string_view name) const {
    if (!Props().getBool(PN::QUORAD_CACHE_USE_PREFERRED_LOGIN_DOMAINS,
                         defaults::QUORAD_CACHE_USE_PREFERRED_LOGIN_DOMAINS))
        return {};
    return indexInPreferredDomains(name, samKey).value_or(Guid());
}

Guid UserObjectHelper::indexOf(std::string_view name) const {
    const Guid preferred = indexOfPreferredAccount(name);
    return preferred.isNull() ? UnixObjectHelper::indexOf(name) : preferred;
}

Guid UserObjectHelper::indexOf(std::string_view attribute, std::string_view value,
                               std::string_view domain) const {
    if (attribute == PN::ZORV_UNIXNAME) return nameIndex().get(value);
    if (attribute == PN::AD_USERPRINCIPALNAME && indexesUpns())
        return nameIndex().get(upnKey(value));
    if (attribute != PN::AD_SAMACCOUNTNAME) return {};
    if (const Guid preferred = indexOfPreferredAccount(value); !preferred.isNull())
        return preferred;
    return value.find('@') == value.npos ? indexOfAccount(value, domain)
                                         : nameIndex().get(samKey(value));
}

std::string UserObjectHelper::aliasOf(const std::string& name) const {
    return OverrideUserAlias(name);
}

std::string UserObjectHelper::aliasOf(uint32_t uid) const { return OverrideUserAlias(uid); }

ADObject UserObjectHelper::findByADName(const std::string& name, CacheOps ops) const {
    return findUserByADName(name, ops);
}

}  // namespace zorv
