#include "base/zones/name_policy.h"

#include <algorithm>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/object/unix_id.h"
#include "base/system/account_files.h"

namespace zorv {

static LogCategory logger("base.schema");
static LogCategory userLogger("base.objecthelper.user");

bool ignoreUnixName(std::string_view name, DSObjectType type) {
    static constexpr char USER_FILE[] = "file:/etc/velmorix/user.ignore";
    static constexpr struct {
        DSObjectType type;
        const char *key, *otherwise, *service, *kind;
    } LISTS[] = {
        {DSObjectType_User, PN::NSS_USER_IGNORE, USER_FILE, "NSS", "user"},
        {DSObjectType_User, PN::PAM_IGNORE_USERS, USER_FILE, "PAM", "user"},
        {DSObjectType_Group, PN::NSS_GROUP_IGNORE, "file:/etc/velmorix/group.ignore", "NSS",
         "group"},
    };

    const JoinedDomainPtr agent = joinedDomain();
    if (!agent || !agent->isDaemon) return false;
    for (const auto& list : LISTS) {
        if (list.type != type ||
            !listContains(*Props().getTrustedValueList(list.key, list.otherwise), name,
                          Case::exact))
            continue;
        LOG(logger, DEBUG, "ExtSchema: %s ignoring %s '%s'", list.service, list.kind,
            std::string(name).c_str());
        return true;
    }
    return false;
}

// Other readers may take a malformed id, such as 4294967296, for 0.
static bool mayBeZero(const ADObject& object, const char* attribute) {
    return object.hasValue(attribute) && getUnixId(object, attribute).value_or(0) == 0;
}

std::optional<size_t> loginNameLimit() {
    if (!Props().getBool(PN::QUORAD_USER_NAME_MAX_EXCEED_DISALLOW, false)) return std::nullopt;
    LOG(logger, DEBUG, "Disallow user name exceeds %zu", maxUserNameLength());
    const unsigned configured = Props().getUInt(PN::QUORAD_USER_NAME_MAX_OVERRIDE, 0);
    if (configured == 0) return maxUserNameLength();
    LOG(logger, DEBUG, "login name max overridden to %u", configured);
    return configured;
}

void squashRoot(const ADObject& object) {
    constexpr int NOBODY = -2;
    if (!Props().getBool(PN::NSS_SQUASH_ROOT, true)) return;

    const std::string category = object.category();
    const std::string name = object.getString(PN::ZORV_UNIXNAME);
    const bool isRoot = name == "root" || mayBeZero(object, PN::ZORV_GID);
    // A computer that has a user's profile logs in like one.
    const bool isUser = category == AD_USER_CATEGORY || category == AD_COMPUTER_CATEGORY;
    if (isUser && (isRoot || mayBeZero(object, PN::ZORV_UID))) {
        LOG(logger, DEBUG,
            "Squashed AD user \"%s\" because it name was root or its uid or gid were 0",
            name.c_str());
        object[PN::ZORV_UID] = Props().getInt(PN::NSS_NOBODY_UID, NOBODY);
    } else if (category != AD_GROUP_CATEGORY || !(isRoot || name == "wheel")) {
        return;
    }
    object[PN::ZORV_GID] = Props().getInt(PN::NSS_NOBODY_GID, NOBODY);
    object[PN::ZORV_UNIXNAME] = Props().getProperty(PN::NSS_NOBODY_USER, "nobody");
}

bool attributeSanityCheck(const ADObject& object) {
    const auto breaksLine = [](char c) { return c == ':' || c == '\n' || c == '\r' || c == '\0'; };
    bool sane = true;
    for (const std::string_view attribute :
         {PN::ZORV_UNIXNAME, PN::ZORV_HOMEDIRECTORY, PN::ZORV_GECOS, PN::ZORV_LOGINSHELL}) {
        std::string value = object.getString(attribute);
        if (std::ranges::none_of(value, breaksLine)) continue;

        static constexpr char MESSAGE[] = "Replacing colons with underscores in %s:%s";
        if (attribute == PN::ZORV_GECOS)
            LOG(userLogger, DEBUG, MESSAGE, attribute.data(), value.c_str());
        else
            LOG(userLogger, INFO, MESSAGE, attribute.data(), value.c_str());
        std::ranges::replace_if(value, breaksLine, '_');
        object[attribute] = value;
        sane = false;
    }
    return sane;
}

}  // namespace zorv
