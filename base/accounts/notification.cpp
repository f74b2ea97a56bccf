#include "base/accounts/notification.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/accounts/events.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/system/file_security.h"
#include "base/system/host_names.h"
#include "base/system/spawn.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

using Arguments = std::vector<std::string>;

constexpr struct {
    const char* option;
    const char* title;
    NameSet UserChanges::*names;
} LISTS[] = {
    {"-n", "newAddedList", &UserChanges::added},
    {"-l", "lockedList", &UserChanges::locked},
    {"-u", "unlockedList", &UserChanges::unlocked},
    {"-r", "newRemovedList", &UserChanges::removed},
};

// Linux takes no longer argument, its terminator included, and always has this much room for all.
constexpr size_t LONGEST_ARGUMENT = 131072;
// For the arguments' terminators and pointers, and for what a script's interpreter adds.
constexpr size_t HEADROOM = 8192;

constexpr char LIMIT_TOO_SMALL[] =
    "The notification command line length setting is too small to run any command, please reset "
    "that setting in velmorix.conf";

size_t totalLength(const Arguments& arguments) {
    size_t length = 0;
    for (const std::string& argument : arguments) length += argument.size();
    return length;
}

// The arguments of one run are shorter than this.
size_t lengthLimit() {
    size_t taken = HEADROOM;
    for (char** entry = environ; entry && *entry; ++entry)
        taken += strlen(*entry) + 1 + sizeof *entry;
    const size_t room = std::max<long>(sysconf(_SC_ARG_MAX), LONGEST_ARGUMENT);
    const size_t system = room - std::min(room, taken);

    const char* key = PN::QUORAD_LOCAL_ACCOUNT_NOTIFICATION_CLI_ARG_LENGTH_MAX;
    const int64_t configured = stringToInt64(Props().getProperty(key, "-1"));
    LOG(logger, DEBUG, "%s: %ld", key, configured);
    return configured > 0 ? std::min<size_t>(configured, system) : system;
}

void execCmd(const Arguments& arguments) {
    LOG(logger, DEBUG, "The command path:%s", arguments.front().c_str());
    for (size_t i = 0; i < arguments.size(); ++i)
        LOG(logger, DEBUG, "argv[%zu]:%s", i, arguments[i].c_str());
    if (spawnfve(SpawnMode::start, arguments.front(), arguments,
                 {.descriptors = {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}}) < 0)
        recordAccountEvent(AccountEvent::notificationFailed, safeStrerror(errno));
    else
        recordAccountEvent(AccountEvent::notificationStarted, joinStrings(arguments, " "));
}

// Fills command lines, and runs each when it is full. No option stands twice in one of them.
class CommandLines final {
public:
    explicit CommandLines(Arguments base) : m_base(std::move(base)) {}

    // False when the name doesn't even fit into a run of its own.
    bool add(const std::string& option, const std::string& name) {
        if (option == m_openOption) {
            if (fits(1 + name.size()) && m_run.back().size() + 1 + name.size() < LONGEST_ARGUMENT) {
                m_run.back() += "," + name;
                return true;
            }
            flush();
        }
        if (!fits(option.size() + name.size())) flush();
        if (!fits(option.size() + name.size())) return false;
        m_run.insert(m_run.end(), {option, name});
        m_openOption = option;
        return true;
    }

    void flush() {
        if (!m_openOption.empty()) execCmd(m_run);
        m_run = m_base;
        m_openOption.clear();
    }

private:
    bool fits(size_t more) const { return totalLength(m_run) + more < m_limit; }

    const size_t m_limit = lengthLimit();
    const Arguments m_base;
    Arguments m_run = m_base;
    // The option of the run's last list; empty while the run has none.
    std::string m_openOption;
};

// Empty when the command must not be run.
std::string trustedCommand(const std::string& configured, const UserChanges& changes) {
    try {
        if (configured.starts_with('/'))
            return DoFileSecChk(configured,
                                MUST_BE_EXECUTABLE | CHECK_OWNER_AND_MODE | FOLLOW_SYMLINK);
    } catch (const FileSecurityException& e) {
        LOG(logger, INFO, "%s", e.what());
    }
    const std::string reason = "the notification cli " + configured +
                               " does not exist or not executable or cannot be trusted";
    LOG(logger, WARN,
        "Will not run notification cli as %s. Please fix the problem, and manually rerun the "
        "notification cli with following users.",
        reason.c_str());
    for (const auto& list : LISTS)
        LOG(logger, INFO, "%s: %s", list.title, joinStrings(changes.*list.names, ",").c_str());
    recordAccountEvent(AccountEvent::notificationFailed, reason);
    return {};
}

void runAll(const Arguments& base, const UserChanges& changes) {
    CommandLines lines(base);
    for (const auto& list : LISTS) {
        for (const std::string& name : changes.*list.names) {
            if (lines.add(list.option, name)) continue;
            LOG(logger, WARN, "%s", LIMIT_TOO_SMALL);
            recordAccountEvent(AccountEvent::notificationFailed, LIMIT_TOO_SMALL);
            return;
        }
    }
    lines.flush();
}

}  // namespace

void invokeNotificationCli(const UserChanges& changes, const std::function<std::string()>& zoneDN) {
    if (std::ranges::all_of(LISTS,
                            [&](const auto& list) { return (changes.*list.names).empty(); })) {
        LOG(logger, DEBUG, "There is no any change for local user, do nothing.");
        return;
    }
    const std::string configured = Props().getProperty(PN::QUORAD_LOCAL_ACCOUNT_NOTIFICATION_CLI);
    if (configured.empty()) {
        LOG(logger, DEBUG, "The notification cli is not configured, do nothing.");
        return;
    }
    try {
        if (const std::string command = trustedCommand(configured, changes); !command.empty())
            runAll({command, "-c", '"' + machineAccountName() + '"', "-z", '"' + zoneDN() + '"'},
                   changes);
    } catch (const std::exception& e) {
        LOG(logger, WARN, "Failed to invoke notifilication cli: %s", e.what());
        recordAccountEvent(AccountEvent::notificationFailed, e.what());
    }
}

}  // namespace zorv
