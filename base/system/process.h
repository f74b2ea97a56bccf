// Properties of the running process and thread.
#pragma once

#include <signal.h>
#include <sys/types.h>

namespace zorv {

// Whose rights count when this thread opens files. Setting returns the one before, whether the
// system allowed the change or not.
uid_t currentFsuid();
gid_t currentFsgid();
uid_t setFsuid(uid_t user);
gid_t setFsgid(gid_t group);

// For the whole process: only programs call this, libraries don't. Returns the handler before, or
// SIG_ERR. System calls that the signal interrupts aren't restarted.
sighandler_t setSignalHandler(int signal, sighandler_t handler);

}  // namespace zorv
