#include "base/system/active_users.h"

#include <dirent.h>
#include <signal.h>
#include <string.h>
#include <sys/stat.h>
#include <utmpx.h>

#include <memory>
#include <mutex>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"

namespace zorv {
namespace {

LogCategory logger("base.osutil");

struct CloseDirectory {
    void operator()(DIR* directory) const { closedir(directory); }
};

// Calls `visit` with the owner of each entry of /proc, until it returns false. Entries that are no
// processes belong to root.
template <class Visit>
void visitProcessOwners(Visit visit) {
    const std::unique_ptr<DIR, CloseDirectory> processes(opendir("/proc"));
    if (!processes) throwSystemError("Cannot read /proc");
    while (const dirent* entry = readdir(processes.get())) {
        if (entry->d_name[0] == '.') continue;
        struct stat process;
        if (fstatat(dirfd(processes.get()), entry->d_name, &process, 0) != 0) {
            // The process has ended meanwhile.
            LOG_ERRNO(logger, DEBUG, errno, "Skipping /proc/%s: stat failed", entry->d_name);
            continue;
        }
        if (!visit(process.st_uid)) return;
    }
}

}  // namespace

std::set<uid_t> CurrentUsers() {
    std::set<uid_t> users;
    visitProcessOwners([&](uid_t owner) {
        users.insert(owner);
        return true;
    });
    LOG(logger, TRACE, "%zu users currently logged in:", users.size());
    for (uid_t user : users) LOG(logger, TRACE, "currently logged in uid %u", user);
    return users;
}

bool IsActiveUsername(uid_t user) {
    bool active = false;
    visitProcessOwners([&](uid_t owner) {
        active = owner == user;
        return !active;
    });
    return active;
}

std::set<std::string> CurrentUsers_UTMP() {
    // The C library reads the file for the whole process.
    static std::mutex& mutex = *new std::mutex;
    const std::lock_guard hold(mutex);

    std::set<std::string> users;
    setutxent();
    while (const utmpx* session = getutxent()) {
        if (session->ut_type != USER_PROCESS || session->ut_user[0] == '\0') continue;
        // The record stays when a session ends without saying so.
        if (session->ut_pid <= 0 || kill(session->ut_pid, 0) != 0) continue;
        users.emplace(session->ut_user, strnlen(session->ut_user, sizeof session->ut_user));
    }
    endutxent();
    LOG(logger, TRACE, "%zu users currently logged in:", users.size());
    for (const std::string& user : users) LOG(logger, TRACE, "user %s", user.c_str());
    return users;
}

}  // namespace zorv
