#include "base/directory/foreign_objects.h"
#include "base/domains/alt_upn.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/system/account_files.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "base/users/finders.h"
#include "base/users/user_helper.h"
#include "base/zones/hierarchy.h"
#include "base/zones/name_policy.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// A domain that the agent doesn't know may well be one that doesn't trust ours.
bool mayBeBehindOneWayTrust(std::string_view domain) { return isOutBoundTrust(domain, true); }

// The names under which the zones may know a user whose own domain can't be asked.
std::vector<std::string> principalNamesFor(const std::string& name) {
    if (name.find('@') != name.npos) return {name};
    if (const auto qualified = parseQualifiedName(name, Blocking::ignore)) {
        if (!mayBeBehindOneWayTrust(qualified->domain.dns)) return {};
        return {qualified->name + "@" + lower(qualified->domain.dns)};
    }
    std::vector<std::string> names;
    const ValueListPtr domains = Props().getValueList(PN::QUORAD_PREFERRED_LOGIN_DOMAINS);
    for (const std::string& domain : *domains)
        if (mayBeBehindOneWayTrust(domain)) names.push_back(name + "@" + domain);
    return names;
}

ADObject findInZonesByUpn(const std::string& name, CacheOps ops) {
    for (const std::string& upn : principalNamesFor(name)) {
        const ZoneHierarchyPtr zones = zonesToAsk(ops);
        for (const ExtSchemaPtr& schema : zones->schemas())
            if (const ADObject user = schema->findByUPN(upn, AD_USER_CATEGORY, ops); isUsable(user))
                return user;
    }
    return nullptr;
}

ADObject makePlaceholder(const std::string& name, CacheOps ops) {
    const SplitName parts = parseName(name);
    if (parts.domain.empty() || !mayBeBehindOneWayTrust(parts.domain)) return nullptr;
    if (isAltUpnSuffix(parts.domain)) {
        LOG(logger, DEBUG, "findUserByADName: Skip attempting oneway-trust-outbound search for %s",
            name.c_str());
        return nullptr;
    }
    LOG(logger, DEBUG, "findUserByADName: attempting searching %s as foreign user.", name.c_str());
    return getForeignUser(parts.name, parts.domain, ops);
}

ADObject findAccount(const std::string& name, CacheOps ops, ForeignUser foreign,
                     UnixOnly unixOnly) {
    if (!joinedDomain()) return findInZonesByUpn(name, ops);
    ADObject user = findEither([&] { return findPrincipal(name, unixOnly, ops); },
                               [&] { return findInZonesByUpn(name, ops); }, ops);
    if (!isUsable(user) && foreign == ForeignUser::create) user = makePlaceholder(name, ops);
    return user;
}

}  // namespace

ADObject findUserByUID(uint32_t uid, CacheOps ops) {
    LOG(logger, TRACE, "findUserByUID: uid=%u cacheOps=0x%x", uid, bitsOf(ops));
    const ADObject user = UserObjectHelper::instance().findByUnixID(uid, ops);
    if (!user.isNull()) return user;
    return rememberUnixMiss(AD_USER_CATEGORY, PN::ZORV_UID, std::to_string(uid), ops);
}

ADObject findUserByUnixName(const std::string& name, CacheOps ops, NegativeEntry negative) {
    LOG(logger, TRACE, "findUserByUnixName: name=%s cacheOps=0x%x", name.c_str(), bitsOf(ops));
    if (!canBeUnixName(name) || !zoneHasUnixObjects() || ignoreUnixName(name, DSObjectType_User))
        return nullptr;
    const ADObject user = UserObjectHelper::instance().findByUnixName(name, ops);
    if (!user.isNull() || negative == NegativeEntry::skip) return user;
    return rememberUnixMiss(AD_USER_CATEGORY, PN::ZORV_UNIXNAME, name, ops);
}

ADObject findUserByADName(const std::string& name, CacheOps ops, ForeignUser foreign,
                          UnixOnly unixOnly) {
    LOG(logger, TRACE, "findUserByADName: name=%s cacheOps=0x%x createForeign=%s unixOnly=%s",
        name.c_str(), bitsOf(ops), foreign == ForeignUser::create ? "Yes" : "No",
        unixOnly == UnixOnly::yes ? "Yes" : "No");
    if (!canBeName(name)) return nullptr;
    if (Props().getBool(PN::NSS_USER_IGNORE_ALL, false) &&
        ignoreUnixName(name, DSObjectType_User)) {
        LOG(logger, DEBUG, "findUserByADName: %s ignored", name.c_str());
        return nullptr;
    }
    const ADObject user =
        findEither([&] { return findAccount(name, ops, foreign, unixOnly); },
                   [&] { return findByCanonicalName(name, AD_USER_CATEGORY, ops); }, ops);
    if (unixOnly == UnixOnly::no || user.isNull()) return user;
    return user.hasValue(PN::ZORV_UNIXNAME) ? user : nullptr;
}

ADObject findUserByName(const std::string& name, CacheOps ops, ForeignUser foreign,
                        UnixOnly unixOnly) {
    const auto byADName = [&] { return findUserByADName(name, ops, foreign, unixOnly); };
    if (name.find_first_of("@" + getNtlmSeparators()) != name.npos) return byADName();
    return findEither([&] { return findUserByUnixName(name, ops); }, byADName, ops);
}

std::string GetUserNameByUid(uint32_t uid, CacheOps ops) {
    try {
        if (const ADObject user = findUserByUID(uid, ops); isUsable(user))
            return user.getString(PN::ZORV_UNIXNAME);
    } catch (const ZORVException& error) {
        if (!isConnectionFailure(error) || !localUserNameByUid(uid)) throw;
    }
    if (const auto name = localUserNameByUid(uid)) return *name;
    LOG(logger, DEBUG, "Cannot translate uid to name: unknown uid(%u)", uid);
    return {};
}

ADObject findComputerByName(const std::string& name, CacheOps ops) {
    if (!joinedDomain() || !canBeName(name)) return nullptr;
    const Guid key = has(ops, CacheOps::read)
                         ? UserObjectHelper::instance().indexOfAccount(name, joinedDomainName())
                         : Guid();
    if (!key.isNull()) {
        const ADObject cached = find(key, *getComputerAttributes(), ops);
        if (!cached.isNull() && cached.category() == AD_COMPUTER_CATEGORY &&
            cached.getString(PN::AD_SAMACCOUNTNAME) == name)
            return cached;
    }
    const ADObject computer = findObject(name, AD_COMPUTER_CATEGORY, UnixOnly::no, ops);
    if (!computer.isNull()) return computer;
    return rememberMiss(AD_COMPUTER_CATEGORY, PN::AD_SAMACCOUNTNAME, name, ops);
}

}  // namespace zorv
