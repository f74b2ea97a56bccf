#include "base/system/spawn.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <thread>
#include <tuple>

#include "safe/descriptor.h"

namespace zorv {
namespace {

// Programs that were started and that nobody waits for.
struct Children {
    std::mutex mutex;
    std::vector<pid_t> unattended;
};

Children& children() {
    static Children& all = *new Children;
    return all;
}

// The arrays for `execve`. They are built before the fork, since the child must not allocate.
struct ProgramText {
    std::vector<char*> arguments;
    std::vector<char*> environment;
};

std::vector<char*> pointersTo(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    pointers.reserve(texts.size() + 1);
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// From here to `becomeProgram` everything runs between fork and exec.

// A pipe that closes when the program starts. If it doesn't start, errno is written there.
int failureReport = -1;

[[noreturn]] void giveUp() {
    const int error = errno;
    if (failureReport >= 0) std::ignore = write(failureReport, &error, sizeof error);
    _exit(-error);
}

// A handler of ours must not run in the child, where it would write into pipes shared with us. And
// a program that inherits a worker thread's blocked signals could never be ended.
void resetSignals() {
    for (int number = 1; number < NSIG; ++number) {
        struct sigaction action;
        if (sigaction(number, nullptr, &action) != 0) continue;
        if (action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN) continue;
        action.sa_handler = SIG_DFL;
        action.sa_flags = 0;
        sigaction(number, &action, nullptr);
    }
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
}

// Duplicates the descriptors above their targets first and then moves them into place, since the
// entries may be any permutation of the targets.
void arrangeDescriptors(std::vector<int>& descriptors) {
    const int count = static_cast<int>(descriptors.size());
    if (failureReport >= 0) failureReport = fcntl(failureReport, F_DUPFD_CLOEXEC, count);
    for (int& descriptor : descriptors) {
        if (descriptor < 0) continue;
        descriptor = fcntl(descriptor, F_DUPFD, count);
        if (descriptor < 0) giveUp();
    }
    for (int target = 0; target < count; ++target) {
        if (descriptors[target] < 0) {
            close(target);
        } else if (dup2(descriptors[target], target) < 0) {
            giveUp();
        }
    }
    if (failureReport > count && dup3(failureReport, count, O_CLOEXEC) == count)
        failureReport = count;
    closefrom(failureReport == count ? count + 1 : count);
}

[[noreturn]] void becomeProgram(const std::string& path, const ProgramText& text,
                                std::vector<int>& descriptors, const SpawnOptions& options) {
    resetSignals();
    if (!descriptors.empty()) arrangeDescriptors(descriptors);
    if (options.childSetup) options.childSetup();
    execve(path.c_str(), text.arguments.data(),
           options.environment ? text.environment.data() : environ);
    giveUp();
}

// No signal may reach the child before it has dropped our handlers.
pid_t forkWithoutSignals() {
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t child = fork();
    if (child != 0) {
        const int error = errno;
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
        errno = error;
    }
    return child;
}

// Why the child could not become the program; 0 when it did.
int failureOf(int report) {
    int error = 0;
    while (read(report, &error, sizeof error) < 0 && errno == EINTR) {
    }
    return error;
}

int waitUntil(pid_t child, Deadline deadline, bool killOnTimeout) {
    using namespace std::chrono_literals;
    if (deadline.isNever()) return waitForEnd(child);
    for (std::chrono::nanoseconds pause = 1ms;;
         pause = std::min<std::chrono::nanoseconds>(2 * pause, 100ms)) {
        const bool late = deadline.hasPassed();
        int status;
        const pid_t ended = waitpid(child, &status, WNOHANG);
        if (ended != 0) return ended == child ? status : -1;
        if (late) break;
        std::this_thread::sleep_for(std::min(pause, deadline.remaining()));
    }
    if (killOnTimeout) kill(child, SIGTERM);
    {
        const std::lock_guard hold(children().mutex);
        children().unattended.push_back(child);
    }
    errno = ETIMEDOUT;
    return -1;
}

}  // namespace

int waitForEnd(pid_t child) {
    int status;
    while (waitpid(child, &status, 0) < 0) {
        if (errno != EINTR) return -1;
    }
    return status;
}

int spawnfve(SpawnMode mode, const std::string& path, const std::vector<std::string>& arguments,
             const SpawnOptions& options) {
    if (access(path.c_str(), X_OK) != 0) return -1;
    const ProgramText text{pointersTo(arguments), options.environment
                                                      ? pointersTo(*options.environment)
                                                      : std::vector<char*>()};
    std::vector<int> descriptors = options.descriptors;
    if (mode == SpawnMode::replace) becomeProgram(path, text, descriptors, options);

    reapChildren();
    pid_t child;
    Descriptor report;
    {
        // Under the lock, no other child inherits the pipe and keeps it open.
        const std::lock_guard hold(children().mutex);
        int ends[] = {-1, -1};
        if (mode == SpawnMode::start && pipe2(ends, O_CLOEXEC) != 0) return -1;
        report = Descriptor(ends[0]);
        const Descriptor childsEnd(ends[1]);
        child = forkWithoutSignals();
        if (child == 0) {
            failureReport = childsEnd;
            becomeProgram(path, text, descriptors, options);
        }
        if (child < 0) return -1;
        // The id may be that of an earlier child that other code has reaped since.
        std::erase(children().unattended, child);
        if (mode == SpawnMode::start) children().unattended.push_back(child);
    }
    if (mode == SpawnMode::wait) return waitUntil(child, options.deadline, options.killOnTimeout);
    const int error = failureOf(report);
    if (error == 0) return child;
    errno = error;
    return -1;
}

void reapChildren() {
    const std::lock_guard hold(children().mutex);
    std::erase_if(children().unattended,
                  [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
}

}  // namespace zorv
