#include "preflint/work_directory.h"

#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "preflint/settings.h"
#include "preflint/signals_blocked.h"
#include "preflint/startup_failure.h"
#include "safe/descriptor.h"
#include "safe/host.h"

namespace preflint {
namespace {

// A product directory that the run may have to create. If it did, the directory is removed again
// unless it holds other files by then.
struct ProductDirectory {
    const char* path;
    bool isNew = false;
};

// Read by the signal handler, and changed while signals are blocked.
ProductDirectory productDirectories[] = {{"/var/velmora/tmp"}, {"/var/velmora"}};
char workDirectory[PATH_MAX];
bool keepDirectories = false;
volatile pid_t runningGroup = 0;

// Signals that end a process.
constexpr int DEADLY_SIGNALS[] = {SIGHUP,  SIGINT,  SIGQUIT, SIGTERM, SIGPIPE,   SIGALRM,
                                  SIGUSR1, SIGUSR2, SIGXCPU, SIGXFSZ, SIGVTALRM, SIGPROF,
                                  SIGABRT, SIGSEGV, SIGBUS,  SIGFPE,  SIGILL,    SIGSYS};

// Only async-signal-safe calls from here to `endBySignal`, hence another program to do the work.

void removeTree(char* path) {
    char name[] = "rm", options[] = "-rf", end[] = "--";
    char* const arguments[] = {name, options, end, path, nullptr};
    const pid_t child = _Fork();
    if (child == 0) {
        execv("/bin/rm", arguments);
        _exit(127);
    }
    int status = -1;
    while (child > 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) continue;
    if (status == 0) return;
    for (const char* text : {"Cannot remove ", const_cast<const char*>(path), "\n"})
        if (write(STDERR_FILENO, text, strlen(text)) < 0) return;
}

void removeDirectories() {
    if (keepDirectories) return;
    if (workDirectory[0]) removeTree(workDirectory);
    workDirectory[0] = '\0';
    for (const ProductDirectory& directory : productDirectories)
        if (directory.isNew) rmdir(directory.path);
}

void endBySignal(int signal) {
    if (runningGroup > 0) kill(-runningGroup, SIGKILL);
    removeDirectories();
    // It is delivered when this function returns.
    ::signal(signal, SIG_DFL);
    raise(signal);
}

void handleSignals() {
    struct sigaction action {};
    action.sa_handler = endBySignal;
    sigfillset(&action.sa_mask);
    for (const int signal : DEADLY_SIGNALS) {
        // A signal that the parent has set to be ignored, as `nohup` does, stays ignored.
        struct sigaction before;
        if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
            sigaction(signal, &action, nullptr);
    }
}

bool isAbsent(const char* path) {
    struct stat status;
    return lstat(path, &status) != 0 && errno == ENOENT;
}

std::string defaultTemporaryRoot() {
    if (geteuid() == 0)
        for (ProductDirectory& directory : productDirectories)
            directory.isNew = isAbsent(directory.path);
    char path[PATH_MAX];
    if (GetVelmoraTempDirForCurrentUser(path, sizeof path) == 0) return path;
    removeDirectories();
    throw StartupFailure("Error in getting the temporary directory", 4);
}

// Makes the directory, or takes one that only we could have made.
bool makePrivateDirectory(const std::string& path) {
    if (mkdir(path.c_str(), 0700) == 0) return true;
    if (errno != EEXIST) return false;
    const Descriptor existing(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    return existing >= 0 && fstat(existing, &status) == 0 && status.st_uid == geteuid() &&
           !(status.st_mode & (S_IWGRP | S_IWOTH));
}

}  // namespace

WorkDirectory::WorkDirectory() {
    PrecheckSettings& run = settings();
    std::error_code error;
    m_before = std::filesystem::current_path(error);

    const SignalsBlocked whileItIsMade;
    handleSignals();
    if (run.temporaryRoot.empty()) run.temporaryRoot = defaultTemporaryRoot();
    if (run.temporaryRoot.ends_with('/')) run.temporaryRoot.pop_back();
    // For the scripts.
    setenv("PREFLINT_TMP_DIR", run.temporaryRoot.c_str(), 1);
    const std::string path =
        VS("%s/preflint_%u_%d", run.temporaryRoot.c_str(), geteuid(), getpid());
    run.workDirectory = path + "/";
    if (path.size() >= sizeof workDirectory || !makePrivateDirectory(path)) {
        removeDirectories();
        throw StartupFailure("Cannot create temp dir: " + run.workDirectory, 4);
    }
    strcpy(workDirectory, path.c_str());
    if (chdir(path.c_str()) != 0) {
        const int reason = errno;
        removeDirectories();
        throw StartupFailure("chdir " + run.workDirectory + "failed: " + std::to_string(reason) +
                                 " " + safeStrerror(reason),
                             4);
    }
    keepDirectories = run.verbose;
}

WorkDirectory::~WorkDirectory() {
    const SignalsBlocked whileItGoes;
    std::error_code error;
    std::filesystem::current_path(m_before, error);
    removeDirectories();
}

void setRunningGroup(pid_t group) { runningGroup = group; }

}  // namespace preflint
