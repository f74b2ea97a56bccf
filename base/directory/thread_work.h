// What the calling thread is doing, as far as that changes how users are read and decided.
// docs/users.md has a table of the flags.
#pragma once

#include "base/locate/thread_context.h"

namespace zorv {

struct ThreadWork {
    // The thread fetches many objects for the cache, and skips the costly work on each user.
    bool bulkFillInProgress = false;
    // The thread is deciding a user's shell, so the look-ups on the way must not start that again.
    bool setShellInProgress = false;
    // The thread reads the users of a listing or a group. It doesn't wait for a Kerberos exchange
    // for each of them where cached lists can answer.
    bool readsManyUsers = false;
    // The thread runs a queued refresh, so it does the work itself instead of queueing it again.
    bool backgroundRefresh = false;
    // For the daemon's own threads: they don't wait for work that another thread is doing.
    bool isBackgroundThread = false;
    // How often this thread has found the joined domain disconnected.
    int disconnectCount = 0;

    // Whether users get their shells only later, when somebody asks for them.
    bool defersShells() const { return bulkFillInProgress || setShellInProgress; }
};

// Set a flag for the length of a scope:
//
//   const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
ThreadWork& threadWork();

}  // namespace zorv
