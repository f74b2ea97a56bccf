#include "safe/wait.h"

#include <cerrno>

int waitFor(int descriptor, short events, Deadline deadline) {
    for (;;) {
        pollfd waiting{descriptor, events, 0};
        const int ready = poll(&waiting, 1, deadline.pollTimeout());
        if (ready < 0) {
            if (errno == EINTR) continue;
            return -1;
        }
        if (ready == 0) {
            // One call waits 24 days at most.
            if (!deadline.hasPassed()) continue;
            return 0;
        }
        // A peer that hung up may have left data behind, which is still to be read.
        if (waiting.revents & events) return 1;
        errno = 0;
        return -1;
    }
}

int IOWait(int descriptor, int seconds, short events) {
    return waitFor(
        descriptor, events,
        seconds < 0 ? Deadline::never() : Deadline::after(std::chrono::seconds(seconds)));
}

int SendWait(int descriptor, int seconds) { return IOWait(descriptor, seconds, POLLOUT); }

int RecvWait(int descriptor, int seconds) { return IOWait(descriptor, seconds, POLLIN); }
