// Logs a user on with a smart card. The program is set-user-id root and started by anybody, so
// nothing that the caller has prepared is trusted, and root is given up before anything else is
// done.

#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>

#include "base/foundation/config_variables.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "cardrig/exceptions.h"
#include "cardrig/run.h"

#ifdef VELMORA_SANITIZED
// Turns the leak checker off: it must trace the process, which this program forbids.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() { return 1; }
#endif

namespace smartcard {
namespace {

using namespace zorv;

LogCategory logger("redhat.cardrig");

// Variables can point the card's module, OpenSSL and Kerberos at other files and code.
void resetEnvironment() {
    std::map<std::string, std::string> kept = {{"PATH", "/usr/sbin:/usr/bin:/sbin:/bin"}};
    for (const char* name : {"TERM", "LANG"})
        if (const char* value = getenv(name); value && !strchr(value, '/')) kept[name] = value;
    clearenv();
    for (const auto& [name, value] : kept) setenv(name.c_str(), value.c_str(), 1);
    // The configuration may name the card's module with "$LIB".
    defineConfigVariable("LIB", "lib64");
}

// The caller chooses the limits, also under `su`. With low ones a revocation list could not be read
// and would count as absent, and the helper would die while it writes. They are not raised, since
// that would lift the administrator's limits too.
void checkLimits() {
    constexpr rlim_t MEGABYTE = 1 << 20;
    constexpr struct {
        int resource;
        const char* name;
        rlim_t least;
    } NEEDS[] = {{RLIMIT_NOFILE, "open files", 64},
                 {RLIMIT_FSIZE, "the size of files", MEGABYTE},
                 {RLIMIT_DATA, "data memory", 512 * MEGABYTE},
                 {RLIMIT_AS, "virtual memory", 512 * MEGABYTE}};
    for (const auto& need : NEEDS)
        if (rlimit limit{}; getrlimit(need.resource, &limit) != 0 || limit.rlim_cur < need.least)
            throw Exception(
                VS("The limit for %s is too low; cardrig needs %lu", need.name, need.least));
}

void resetProcess() {
    resetEnvironment();
    // The lists of controllers decide which KDC is believed.
    ignoreUserLists();
    umask(022);
    // While this is ignored, the exit status of the helper is lost.
    signal(SIGCHLD, SIG_DFL);
    if (chdir("/") != 0) throwSystemError("Cannot change to /");
}

// Gives up root permanently. The caller can't trace the process either, since it will hold a user's
// ticket.
bool giveUpRoot() {
    const uid_t user = getuid();
    if (setresuid(user, user, user) == 0 && prctl(PR_SET_DUMPABLE, 0) == 0) return true;
    const std::string message = VS("Error: drop root privilege failed. errno (%d) (%s)", errno,
                                   safeStrerror(errno).c_str());
    LOG(logger, WARN, "%s", message.c_str());
    fprintf(stderr, "%s\n", message.c_str());
    return false;
}

int cardrigMain(int argc, char** argv) {
    if (geteuid() != 0) {
        fputs("Error: this command should be setuid root to store user ccache\n", stderr);
        return EXIT_NOT_ROOT;
    }
    checkLimits();
    resetProcess();
    RootHelper helper;
    RunLock lock;
    if (!giveUpRoot()) return EXIT_NOT_ROOT;
    const std::optional<Options> options = parseOptions(argc, argv);
    return options ? run(*options, lock, helper) : EXIT_USAGE;
}

}  // namespace
}  // namespace smartcard

int main(int argc, char** argv) {
    try {
        return smartcard::cardrigMain(argc, argv);
    } catch (const std::exception& e) {
        fprintf(stderr, "%s\n", e.what());
        return smartcard::EXIT_OTHER_ERROR;
    }
}
