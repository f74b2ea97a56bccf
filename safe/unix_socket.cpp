#include "safe/unix_socket.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace {

// The kernel itself waits for room in the queue, for as long as a socket may take to send.
bool limitWait(int descriptor, Deadline deadline) {
    timeval limit{};
    if (!deadline.isNever()) {
        const auto left = std::chrono::ceil<std::chrono::microseconds>(deadline.remaining());
        const auto count = std::max<int64_t>(left.count(), 1);  // zero would be no limit
        limit.tv_sec = static_cast<time_t>(count / 1'000'000);
        limit.tv_usec = static_cast<suseconds_t>(count % 1'000'000);
    }
    return setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) == 0;
}

}  // namespace

int connectToSocket(std::string_view path, int type, Deadline deadline) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path) {
        errno = ENAMETOOLONG;
        return -1;
    }
    memcpy(address.sun_path, path.data(), path.size());
    const int descriptor = socket(AF_UNIX, type | SOCK_CLOEXEC, 0);
    if (descriptor < 0) return -1;
    while (limitWait(descriptor, deadline)) {
        if (connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
            return descriptor;
        if (errno != EINTR) break;
    }
    const int error = errno;
    close(descriptor);
    errno = error;
    return -1;
}
