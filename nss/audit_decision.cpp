#include "nss/audit_decision.h"

#include <algorithm>

#include "client/config_file.h"
#include "safe/secure_open.h"

namespace {

constexpr const char* UNIT = "../../lib/vsxfw//sx_auditlevel";
constexpr const char* SKIP_LIST = "sxsh.user.skiplist";

bool isAuditUserSkipList(const AuditContext& context, const std::string& user) {
    const auto& skipped = context.configuration->skippedUsers;
    if (skipped.empty()) SX_DEBUG("No %s list value for checking user %s", SKIP_LIST, user.c_str());
    if (std::ranges::find(skipped, user) == skipped.end()) return false;
    SX_DEBUG("user %s is in skip username list, It will not be audited.", user.c_str());
    return true;
}

AuditLevel levelOfList(const AuditContext& context, const std::string& user, bool& isFound) {
    const AuditConfiguration& configuration = *context.configuration;
    const UserList& list = configuration.overrides;
    SX_DEBUG("Reading auditlevel from <%s> list (default %s)", list.name, list.standard);
    const UserProperty* entry = list.find(user);
    isFound = entry != nullptr;
    const AuditLevel level = entry ? entry->auditLevel : configuration.altZoneLevel;
    const char* name = VSXAuditLevelToString(level);
    if (entry)
        SX_DEBUG("User %s found in %s list with audit level %s", user.c_str(), list.name, name);
    else if (list.entries.empty())
        SX_DEBUG("No %s list value for checking user %s OR uid %ld, use alt zone audit level %s",
                 list.name, user.c_str(), -1L, name);
    else
        SX_DEBUG("User %s not found in %s list, use alt zone audit level %s", user.c_str(),
                 list.name, name);
    return level;
}

// Replaces `use_sysrights` for a user in "user.ignore", about whom the agent daemon knows nothing.
AuditLevel levelOfConflict(const AuditContext& context, const std::string& user) {
    const AuditConfiguration& configuration = *context.configuration;
    const UserList& list = configuration.ignoredUsers;
    if (list.entries.empty())
        SX_DEBUG("No %s list value for checking conflicting user %s", list.name, user.c_str());
    if (configuration.isCompatible || !list.find(user)) return use_sysrights;
    SX_DEBUG("conflicting user %s found in %s list, apply conflict audit level to %s", user.c_str(),
             list.name, VSXAuditLevelToString(configuration.conflictLevel));
    return configuration.conflictLevel;
}

}  // namespace

AuditLevel VSXGetOverrideAuditLevelForUser(const AuditContext& context, const std::string& user) {
    const AuditConfiguration& configuration = *context.configuration;
    if (!configuration.exists) return no_audit;
    if (isAuditUserSkipList(context, user)) {
        SX_DEBUG("User %s is in %s list, use audit level no_audit", user.c_str(), SKIP_LIST);
        return no_audit;
    }
    bool isFound;
    AuditLevel level = levelOfList(context, user, isFound);
    if (level == use_sysrights) level = levelOfConflict(context, user);
    SX_DEBUG("user %s %s, effective audit level: %s", user.c_str(), isFound ? "found" : "not found",
             VSXAuditLevelToString(level));
    return level;
}

bool VSXIsNonBlockingUser(const AuditContext& context, const std::string& user) {
    const UserList& list = context.configuration->ignoredUsers;
    if (list.entries.empty())
        SX_DEBUG("No %s list value for checking user %s", list.name, user.c_str());
    const bool isListed = list.find(user) != nullptr;
    SX_DEBUG("%s: user %s is %s type.", __func__, user.c_str(),
             isListed ? "non-blocking" : "blocking");
    return isListed;
}

bool VSXIsNonBlockingUID(const AuditContext& context, uid_t uid) {
    const UserList& list = context.configuration->ignoredUids;
    if (list.entries.empty())
        SX_DEBUG("No %s list value for checking uid %ld", list.name, static_cast<long>(uid));
    const bool isListed = list.find(uid) != nullptr;
    SX_DEBUG("%s: uid %ld is %s type.", __func__, static_cast<long>(uid),
             isListed ? "non-blocking" : "blocking");
    return isListed;
}

bool VSXIsAlwaysPermittedLogin(const AuditContext& context, const std::string& user) {
    const std::string& path = context.configuration->alwaysPermittedPath;
    SX_DEBUG("path of apu.lst is %s", path.c_str());
    std::string content;
    if (const int result = readFile(path, 0, content); result != SECURE_OPEN_OK) {
        SX_DEBUG("Cannot open APU list file: %m (security status=%d)", result);
        return false;
    }
    bool isPermitted = false;
    for (std::string_view rest = content; !rest.empty() && !isPermitted;) {
        const std::string_view line = takeUntil(rest, '\n');
        const bool isEveryone = line == "+::::::";
        if (isEveryone) SX_DEBUG("All local users are APU.");
        isPermitted = isEveryone || (std::ranges::count(line, ':') == 6 &&
                                     line.substr(0, line.find(':')) == user);
    }
    SX_DEBUG("user %s always permitted login: %s", user.c_str(), isPermitted ? "yes" : "no");
    return isPermitted;
}
