#include "base/system/command.h"

#include <fcntl.h>
#include <sys/wait.h>

#include <cerrno>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/file_security.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

LogCategory logger("util.cmdexec");

// Opens the file for a program's output, or else /dev/null. With its output closed, the program
// would write into the first file that it opens.
Descriptor openOutput(const std::string& path) {
    if (!path.empty()) {
        Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
        if (file >= 0) return file;
        LOG_ERRNO(logger, WARN, errno, "Cannot write the output of commands to %s", path.c_str());
    }
    return Descriptor(open("/dev/null", O_WRONLY | O_CLOEXEC));
}

void logFailure(const char* program, int result, int error) {
    if (result == -1 && error == ETIMEDOUT) {
        LOG(logger, ERROR, "Timeout waiting for %s to complete", program);
    } else if (result == -1) {
        LOG(logger, ERROR, "Cannot execute %s: %s", program, safeStrerror(error).c_str());
    } else if (WIFSIGNALED(result)) {
        LOG(logger, ERROR, "'%s' terminated by signal %d", program, WTERMSIG(result));
    } else {
        LOG(logger, DEBUG, "'%s' exited with status %d", program, WEXITSTATUS(result));
    }
}

}  // namespace

int CmdExec(const std::vector<std::string>& words, SpawnMode mode, SpawnOptions options,
            const std::string& outputFile) {
    const Descriptor input(open("/dev/null", O_RDONLY | O_CLOEXEC));
    const Descriptor output = openOutput(outputFile);
    if (options.descriptors.empty()) options.descriptors = {input, output, output};
    const std::string program = words.empty() ? "" : words.front();
    const int result = spawnfve(mode, program, words, options);
    const int error = errno;
    if (result == -1 || (mode == SpawnMode::wait && result != 0))
        logFailure(program.c_str(), result, error);
    errno = error;
    return result;
}

int runHook(const std::string& path, Deadline deadline) {
    return CmdExec({DoFileSecChk(path, MUST_BE_EXECUTABLE | CHECK_OWNER_AND_MODE)}, SpawnMode::wait,
                   {.deadline = deadline, .killOnTimeout = true});
}

int DynamicDnsUpdate() {
    if (!Props().getBool(PN::QUORAD_DYNAMIC_DNS_ENABLED, false)) return 0;
    const std::string command =
        Props().getProperty(PN::QUORAD_DYNAMIC_DNS_COMMAND, "/opt/velmora/sbin/zonquill -U -m");
    LOG(logger, DEBUG, "Dynamic DNS: Executing %s", command.c_str());
    const int result = CmdExec(tokenize(command, " "), SpawnMode::start, {},
                               Props().getProperty(PN::QUORAD_DYNAMIC_DNS_ERROR_FILE));
    LOG(logger, DEBUG, "Dynamic DNS Command '%s' returns: %d", command.c_str(), result);
    return result;
}

}  // namespace zorv
