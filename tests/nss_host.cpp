// A program that looks users up, as the module finds it. It is built like the module.
//
//   nss_host USER|UID[/BUFFER] ...     prints each entry, or the error that getpw*_r returns
//   nss_host --unload USER             loads, asks and unloads the module; tells what that changed

#include <dlfcn.h>
#include <malloc.h>
#include <nss.h>
#include <pwd.h>
#include <signal.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

void printEntry(std::string query) {
    char buffer[4096];
    size_t length = sizeof buffer;
    if (const size_t slash = query.find('/'); slash != std::string::npos) {
        length = strtoul(query.c_str() + slash + 1, nullptr, 10);
        query.resize(slash);
    }
    passwd entry, *found;
    const bool isUid = query.find_first_not_of("0123456789") == std::string::npos;
    const int error =
        isUid ? getpwuid_r(strtoul(query.c_str(), nullptr, 10), &entry, buffer, length, &found)
              : getpwnam_r(query.c_str(), &entry, buffer, length, &found);
    if (found)
        printf("%s:%s:%u:%u:%s:%s:%s\n", entry.pw_name, entry.pw_passwd, entry.pw_uid, entry.pw_gid,
               entry.pw_gecos, entry.pw_dir, entry.pw_shell);
    else
        printf("%s\n", error ? strerrorname_np(error) : "none");
}

// What belongs to the process and not to its guests.
std::string describeProcess() {
    std::string text = "descriptors";
    for (int descriptor = 0; descriptor < 100; ++descriptor)
        if (struct stat ignored; fstat(descriptor, &ignored) == 0)
            text += " " + std::to_string(descriptor);
    text += "\nsignals";
    for (int signal = 1; signal < NSIG; ++signal) {
        struct sigaction action {};
        sigaction(signal, nullptr, &action);
        text += action.sa_handler == SIG_DFL ? "-" : action.sa_handler == SIG_IGN ? "i" : "h";
    }
    const mode_t mask = umask(0);
    umask(mask);
    text += "\numask " + std::to_string(mask);
    text += "\nmodule ";
    text += dlopen("libnss_velmorta.so.2", RTLD_LAZY | RTLD_NOLOAD) ? "there" : "gone";
    text += "\nlibrary ";
    text += dlopen("/opt/velmora/lib/libquern.so", RTLD_LAZY | RTLD_NOLOAD) ? "there" : "gone";
    return text;
}

bool visit(const char* user) {
    void* module = dlopen("libnss_velmorta.so.2", RTLD_NOW);
    if (!module) return false;
    const auto lookUp = reinterpret_cast<nss_status (*)(const char*, passwd*, char*, size_t, int*)>(
        dlsym(module, "_nss_velmorta_getpwnam_r"));
    passwd entry;
    char buffer[4096];
    int error;
    const bool isFound = lookUp(user, &entry, buffer, sizeof buffer, &error) == NSS_STATUS_SUCCESS;
    dlclose(module);
    return isFound;
}

int compareProcess(const char* user) {
    umask(027);
    signal(SIGPIPE, [](int) {});
    openlog("host", LOG_PERROR, LOG_USER);
    srandom(1);
    const long expected = random();
    srandom(1);
    // What the C library itself keeps from its first look-ups on isn't the module's.
    for (int i = 0; i < 2; ++i)
        if (!visit(user)) return puts("not found"), 1;
    const std::string before = describeProcess();
    const size_t memory = mallinfo2().uordblks;
    for (int i = 0; i < 10; ++i) visit(user);
    const auto growth = static_cast<ssize_t>(mallinfo2().uordblks - memory);
    const std::string after = describeProcess();
    // Pieces that are left over between others make a small difference.
    printf("memory %s\n", growth < 500 ? "unchanged" : std::to_string(growth).c_str());
    printf("%s\n", before == after ? "unchanged" : (before + "\n=>\n" + after).c_str());
    printf("random %s\n", random() == expected ? "unchanged" : "changed");
    fflush(stdout);
    syslog(LOG_INFO, "unchanged");
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 3 && !strcmp(argv[1], "--unload")) return compareProcess(argv[2]);
    for (int i = 1; i < argc; ++i) printEntry(argv[i]);
}
