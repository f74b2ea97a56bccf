#include "base/access/profile_variables.h"

#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/object/unix_id.h"
#include "base/system/account_files.h"
#include "base/system/host_names.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.zonehier.user");

constexpr std::string_view VARIABLE_START = "%{";
constexpr std::string_view ATTRIBUTE_PREFIX = "u:";

// Empty when no zone has the variable.
std::string zoneVariable(const std::string& name) {
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    for (const ExtSchemaPtr& schema : zones->schemas()) {
        if (zones->lacksZoneUpTo(schema->getZoneLevel())) break;
        try {
            const ADObject zone = schema->fetchOwnZoneObject();
            const std::string value =
                isUsable(zone) ? schema->fetchCramValue(zone, "%" + name) : "";
            if (value.empty()) continue;
            LOG(logger, DEBUG, "Variable %%{%s}, expanded to %s from zone depth %d", name.c_str(),
                value.c_str(), schema->getZoneLevel());
            return value;
        } catch (const std::exception& error) {
            if (isConnectionFailure(error)) throw;
            LOG(logger, WARN,
                "Failed to get zone object at depth %d:%s! Skipping searching remaining zones "
                "depth.",
                schema->getZoneLevel(), error.what());
            break;
        }
    }
    return {};
}

// To be called before `user` goes without `what`, which a missing zone may have. Whoever had an
// identity keeps it as it was, but a list of users must not fail for one who is new.
void keepFormerIdentity(const ADObject& user, const std::string& what) {
    const ADObject former = dcCache().fetch(cacheKey(user));
    if (user.category() != PN::AD_CATEGORY_PERSON ||
        (isUsable(former) && former.hasValue(PN::ZORV_UNIXNAME)))
        loadedZoneHierarchy()->requireAllZones(what);
}

std::string primaryGroupName(const ADObject& user, CacheOps ops) {
    const std::optional<uint32_t> gid = getUnixId(user, PN::ZORV_GID);
    if (gid == PRIVATE_GROUP_GID) return user.getString(PN::ZORV_UNIXNAME);
    if (gid) {
        const ADObject group = findGroupByGID(*gid, PrivateGroups::exclude, ops);
        if (isUsable(group) && group.hasValue(PN::ZORV_UNIXNAME))
            return group.getString(PN::ZORV_UNIXNAME);
        if (const auto localName = localGroupNameByGid(*gid)) return *localName;
    }
    keepFormerIdentity(user, "the primary group");
    LOG(logger, INFO,
        "Profile Variable %%{pgroup}, pgroup name not found for gid %s, therefore this user has a "
        "partial profile",
        user.getString(PN::ZORV_GID).c_str());
    throw NotFoundException("primary group name not found");
}

// Every local user can read a profile, so attributes that hold password data count as empty.
std::string attributeVariable(const ADObject& user, std::string_view name) {
    if (isSecretAttribute(name) || equalNoCase(name, PN::AD_ALTSECURITYIDENTITIES)) return {};
    return user.getString(getCustomUserAttributeName(name));
}

}  // namespace

std::string expandProfileVariable(const ADObject& user, const std::string& name, CacheOps ops) {
    std::string value = Props().getProperty(PN::NSS_RUNTIME_VAR_ + name);
    if (value.empty()) value = zoneVariable(name);
    if (!value.empty()) return value;

    value = Props().getProperty(PN::NSS_RUNTIME_DEFAULTVALUE_VAR_ + name);
    if (value.empty()) {
        if (name == "user") return user.getString(PN::ZORV_UNIXNAME);
        if (name == "host") return shortLocalHostName();
        if (name == "pgroup") return primaryGroupName(user, ops);
    }
    keepFormerIdentity(user, "the profile variable " + name);
    if (!value.empty()) return value;
    LOG(logger, WARN,
        "Profile Variable %%{%s}, not found for user %s, therefore this user has a partial profile",
        name.c_str(), user.getString(PN::ZORV_UNIXNAME).c_str());
    throw NotFoundException("undefined profile variable");
}

std::string doExpansion(const ADObject& user, std::string_view text, CacheOps ops) {
    LOG(logger, TRACE, "Expansion candidate string: '%s'", std::string(text).c_str());
    std::string expanded;
    for (size_t start; (start = text.find(VARIABLE_START)) != text.npos;) {
        const size_t end = text.find('}', start);
        if (end == text.npos) {
            LOG(logger, DEBUG, "Invalid Profile Variable %s, not end with '}'.",
                std::string(text).c_str());
            break;
        }
        const size_t nameStart = start + VARIABLE_START.size();
        const std::string name(text.substr(nameStart, end - nameStart));
        expanded += text.substr(0, start);
        expanded += name.starts_with(ATTRIBUTE_PREFIX)
                        ? attributeVariable(user, name.substr(ATTRIBUTE_PREFIX.size()))
                        : expandProfileVariable(user, name, ops);
        text.remove_prefix(end + 1);
    }
    return expanded.append(text);
}

void expandUserProfile(const ADObject& user, CacheOps ops) {
    const std::string category = user.category();
    if (category != PN::AD_CATEGORY_PERSON && category != PN::AD_LOCALUSER) return;
    if (!loadedZoneHierarchy()->isHierarchical()) return;

    const bool hasGecos = user.hasValue(PN::ZORV_GECOS);
    for (const char* field : {PN::ZORV_HOMEDIRECTORY, PN::ZORV_GECOS, PN::ZORV_LOGINSHELL})
        user[field] = doExpansion(user, user.getString(field), ops);
    // An empty GECOS field would be filled with the user's display name later on.
    if (hasGecos && user[PN::ZORV_GECOS].empty()) user[PN::ZORV_GECOS] = " ";
}

}  // namespace zorv
