#include "base/logon/post_renewal.h"

#include <sys/wait.h>
#include <unistd.h>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/logon/renewal_pass.h"
#include "base/system/file_security.h"
#include "base/system/spawn.h"

namespace zorv {

namespace {

LogCategory logger(RENEWAL_LOG);

// `status` and `error` are what `spawnfve` has left.
std::string describeEnd(int status, int error) {
    if (status == -1)
        return error == ETIMEDOUT ? "execute timed out."
                                  : "failed to execute: " + safeStrerror(error);
    if (WIFEXITED(status)) return VS("exits with %d.", WEXITSTATUS(status));
    if (WIFSIGNALED(status)) return VS("terminated by signal %d.", WTERMSIG(status));
    return VS("returns status %d.", status);
}

}  // namespace

PostRenewalProgram::PostRenewalProgram() {
    const std::string path = Props().getProperty(PN::KRB5_CACHE_POSTRENEWAL);
    if (path.empty()) return;
    try {
        m_path = DoFileSecChk(path, MUST_BE_EXECUTABLE | CHECK_OWNER_AND_MODE | FOLLOW_SYMLINK);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Krb5cache postrenewal task:\"%s\" cannot be executed. %s", path.c_str(),
            e.what());
    }
}

void PostRenewalProgram::run(const std::string& userName) const {
    if (m_path.empty()) return;
    const SpawnOptions options{
        .descriptors = {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO},
        .deadline = Deadline::after(Props().getTimeout(PN::QUORAD_WATCH_DEATH_TIMEOUT,
                                                       defaults::QUORAD_WATCH_DEATH_TIMEOUT))};
    const int status = spawnfve(SpawnMode::wait, m_path, {m_path, userName}, options);
    const int error = errno;
    LOG(logger, DEBUG, "Krb5cache postrenewal task '%s %s' %s", m_path.c_str(), userName.c_str(),
        describeEnd(status, error).c_str());
}

}  // namespace zorv
