// Properties of the running process and thread.
#pragma once

#include <signal.h>
#include <sys/types.h>

namespace zorv {

// The file-system user and group id of the calling thread, which decide its access to files. The
// setters return the previous id, even when the system refused the change.
uid_t currentFsuid();
gid_t currentFsgid();
uid_t setFsuid(uid_t user);
gid_t setFsgid(gid_t group);

// Sets a signal's handler for the whole process, so library code must not call this. Returns the
// previous handler, or SIG_ERR. System calls that the signal interrupts are not restarted.
sighandler_t setSignalHandler(int signal, sighandler_t handler);

}  // namespace zorv
