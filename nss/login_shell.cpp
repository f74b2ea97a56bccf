#include "nss/login_shell.h"

#include "client/properties.h"
#include "client/properties2.h"
#include "nss/audit_decision.h"
#include "nss/file_exists.h"

#define PREFIX "/opt/velmora"

namespace {

constexpr const char* UNIT = "nsslam_common";
constexpr const char* AUDIT_SHELL = PREFIX "/libexec/velmorta";

// Returns the shell for a user who must be audited while the audit daemon is away.
std::string noLoginShell(const AuditContext& context) {
    constexpr const char* STANDARD = "/bin/false";
    CProperties2 agent;
    std::string shell = STANDARD;
    if (agent.loadFromFile(AGENT_CONFIGURATION) != 0)
        SX_DEBUG("sx nss: failed to open velmorix.conf, assign %s as no login shell", STANDARD);
    else if (agent.getBool("nss.shell.emergency.enabled", false))
        shell = PREFIX "/bin/vxq_emergency_sh";
    else
        shell = agent.getPropertyWithDefault("nss.shell.nologin", STANDARD);
    // Login programs take an empty shell for /bin/sh.
    if (shell.empty()) shell = STANDARD;
    SX_DEBUG("sx nss: replace with no login shell %s.", shell.c_str());
    return shell;
}

// Whether the shell keeps its user from logging in anyway.
bool isNoLoginShell(const AuditContext& context, const std::string& shell) {
    const auto& known = context.configuration->noLoginShells;
    if (known.empty()) SX_DEBUG("sx nss: No %s list value to check", "nss.nologin.shell");
    for (const std::string& end : known) {
        const size_t at = shell.find(end);
        if (at == std::string::npos || at + end.size() != shell.size()) continue;
        SX_DEBUG("sx nss: shell is system no login shell, replace with real %s shell.",
                 shell.c_str());
        return true;
    }
    return false;
}

// Returns the path of the audit shell for `shell`: /opt/velmora/bin/vsxx/bash for /bin/bash.
std::string wrapperOf(const std::string& shell) {
    std::string wrapper = PREFIX + shell;
    return wrapper.insert(wrapper.rfind('/'), "/vsxx");
}

}  // namespace

LoginShell replaceUserShell(const AuditContext& context, const UserProfile& user, int level,
                            Sxd sxd) {
    const std::string& shell = user.shell;
    if (level == audit_required && sxd == Sxd::absent && user.isLocal &&
        !VSXIsAlwaysPermittedLogin(context, user.name))
        return {noLoginShell(context)};
    if (level == no_audit) return {shell};
    if (!shell.empty()) {
        if (isNoLoginShell(context, shell)) return {shell};
        if (!fileExists(shell)) {
            SX_DEBUG("sx nss: real shell doesn't exist, don't replace: %m");
            return {shell};
        }
    } else {
        SX_DEBUG("sx nss: shell is empty, return %s/bin/vsxx/sh", PREFIX);
    }
    const std::string wrapper = wrapperOf(shell.empty() ? "/bin/sh" : shell);
    if (fileExists(wrapper)) return {wrapper, true};
    SX_DEBUG("sx nss: replaced shell %s does not exist, return %s: %m", wrapper.c_str(),
             AUDIT_SHELL);
    return {AUDIT_SHELL, true};
}
