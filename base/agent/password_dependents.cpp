#include "base/agent/password_dependents.h"

#include <sys/wait.h>
#include <unistd.h>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/samba_interop.h"
#include "base/system/command.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.pwdchange");

constexpr std::chrono::seconds HOOK_TIMEOUT{5};

SambaInterop findSamba() {
    LOG(logger, DEBUG, "Check if we are sharing password with Samba");
    return SambaInterop(joinedDomainName(), preWin2kHostName());
}

void warnOfProxyCredential(const ZORVException& error) {
    LOG(logger, WARN, "Failed to reseal the http proxy credential: %s (rc:%d)", error.what(),
        error.rc());
}

}  // namespace

bool sambaSharesAccount() {
    try {
        return findSamba().joinStatus() == SambaJoinStatus::sharedAccount;
    } catch (const ZORVException&) {
        return false;
    }
}

void sambaSync(std::string_view password) {
    try {
        findSamba().syncPassword(password);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Did not synchronize password with samba: %s", e.what());
    }
}

void runPasswordChangeHook() {
    const std::string hook = Props().getProperty(PN::QUORAD_KRB5_PASSWORD_CHANGE_HOOK);
    if (hook.empty()) return;
    try {
        const int status = runHook(hook, Deadline::after(HOOK_TIMEOUT));
        if (!WIFEXITED(status))
            LOG(logger, WARN, "Run password change hook %s terminated unexpectedly", hook.c_str());
        else if (WEXITSTATUS(status) != 0)
            LOG(logger, WARN, "Run password change hook %s failed, exit code = %u", hook.c_str(),
                WEXITSTATUS(status));
    } catch (const ZORVException&) {
        LOG(logger, WARN, "Security check of password change hook %s failed. Skip the hook.",
            hook.c_str());
    }
}

ProxyCredentialKeeper::ProxyCredentialKeeper() {
    if (access(m_credential.path().c_str(), F_OK) != 0) {
        LOG(logger, TRACE, "The http proxy credential file '%s' does not exist",
            m_credential.path().c_str());
        return;
    }
    try {
        m_credential.readFile(/*reload=*/true);
        m_secret = m_credential.getSecret();
    } catch (const ZORVException& e) {
        warnOfProxyCredential(e);
    }
}

void ProxyCredentialKeeper::reseal() {
    if (!m_secret) return;
    try {
        m_credential.setCred(m_credential.userName(), *m_secret);
        m_credential.writeFile();
    } catch (const ZORVException& e) {
        warnOfProxyCredential(e);
    }
}

}  // namespace zorv
