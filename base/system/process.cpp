#include "base/system/process.h"

#include <sys/fsuid.h>

namespace zorv {

// -1 is no valid id, so the call changes nothing and only returns the current id.
uid_t currentFsuid() { return setFsuid(static_cast<uid_t>(-1)); }

gid_t currentFsgid() { return setFsgid(static_cast<gid_t>(-1)); }

uid_t setFsuid(uid_t user) { return static_cast<uid_t>(setfsuid(user)); }

gid_t setFsgid(gid_t group) { return static_cast<gid_t>(setfsgid(group)); }

sighandler_t setSignalHandler(int signal, sighandler_t handler) {
    struct sigaction action {
    }, before;
    action.sa_handler = handler;
    return sigaction(signal, &action, &before) == 0 ? before.sa_handler : SIG_ERR;
}

}  // namespace zorv
