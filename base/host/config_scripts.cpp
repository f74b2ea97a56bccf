#include "base/host/config_scripts.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/command.h"

namespace zorv {

namespace {

LogCategory logger("util.configfiles");

constexpr char NSCD_RESTART_SCRIPT[] = "/opt/velmora/bin/nscdrestart.sh";

// In seconds. Stays below the time after which the watchdog takes the agent for dead.
int64_t scriptTimeout() {
    constexpr int64_t LONGEST = 300;
    const int64_t watchdog =
        Props().getTime(PN::QUORAD_WATCH_DEATH_TIMEOUT, 's', defaults::QUORAD_WATCH_DEATH_TIMEOUT);
    return watchdog > LONGEST || watchdog <= 0 ? LONGEST : watchdog * 4 / 5;
}

// The file "stat" of a process begins with its id, its command in parentheses and its state.
bool isRunning(const std::filesystem::path& process, std::string_view command) {
    std::string status;
    std::getline(std::ifstream(process / "stat"), status);
    const std::string start = process.filename().string() + " (" + std::string(command) + ") ";
    return status.starts_with(start) && status[start.size()] != 'Z';
}

}  // namespace

int RunConfigScript(const std::string& script, const std::vector<std::string>& arguments,
                    SpawnMode mode, std::function<void()> childSetup) {
    if (access(script.c_str(), F_OK) != 0) {
        LOG(logger, DEBUG, "Can't find %s config script", script.c_str());
        return -1;
    }
    const bool waits = mode == SpawnMode::wait;
    const int64_t timeout = waits ? scriptTimeout() : -1;
    LOG(logger, DEBUG, "RunConfigScript: Running %s: args: %s, wait %d, configWaitTimeout %ld\n",
        script.c_str(), joinStrings(arguments, " ").c_str(), waits, timeout);
    std::vector<std::string> words = {script};
    words.insert(words.end(), arguments.begin(), arguments.end());
    const Deadline deadline =
        waits ? Deadline::after(std::chrono::seconds(timeout)) : Deadline::never();
    return CmdExec(words, mode, {.deadline = deadline, .childSetup = std::move(childSetup)});
}

int RunAutoEditScript(const std::string& script, const std::vector<std::string>& arguments) {
    const std::filesystem::path path = std::filesystem::path("/opt/velmora/scripts") / script;
    const std::string directory = path.parent_path();
    const int status = RunConfigScript(path, arguments, SpawnMode::wait, [&directory] {
        umask(077);
        if (chdir(directory.c_str()) != 0) _exit(256 - errno);
    });
    LOG(logger, DEBUG, "run script %s , it returns %d(%d)", script.c_str(), WIFEXITED(status),
        WEXITSTATUS(status));
    return status;
}

int ReConfigSystemServices(const std::string& argument, SpawnMode mode) {
    LOG(logger, DEBUG, "Running %s: arg: %s, wait %d\n", NSCD_RESTART_SCRIPT, argument.c_str(),
        mode == SpawnMode::wait);
    return RunConfigScript(NSCD_RESTART_SCRIPT, {argument}, mode);
}

pid_t findProcessId(std::string_view command) {
    std::error_code error;
    for (const std::filesystem::path& process : std::filesystem::directory_iterator("/proc", error))
        if (const auto id = parseNumber<pid_t>(process.filename().native());
            id && isRunning(process, command))
            return *id;
    return 0;
}

}  // namespace zorv
