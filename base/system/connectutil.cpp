#include "base/system/connectutil.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/system/sockaddr.h"
#include "safe/wait.h"

namespace zorv {

namespace {

LogCategory logger("util.io.connectutil");

double secondsSince(Clock::Monotonic start) {
    return std::chrono::duration<double>(monotonicNow() - start).count();
}

double secondsLeft(Deadline deadline) {
    return std::chrono::duration<double>(deadline.remaining()).count();
}

void setNonBlocking(int descriptor, bool blocking) {
    const int flags = fcntl(descriptor, F_GETFL);
    fcntl(descriptor, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

int pendingError(int socket) {
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

std::string withPort(const SockAddr& address) {
    return address.toString() + ":" + std::to_string(ntohs(address.port()));
}

}  // namespace

int connectWithTimeout(int socket, const sockaddr_in& address, Deadline deadline) {
    const auto start = monotonicNow();
    const std::string peer = withPort(SockAddr(address));

    setNonBlocking(socket, false);
    int error = connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0
                    ? 0
                    : errno;
    if (error == EINPROGRESS) {
        if (waitFor(socket, POLLOUT, deadline) == 0) {
            LOG(logger, DEBUG, "Connect to %s timed out (%f secs): errno=%d (%s)", peer.c_str(),
                secondsSince(start), ETIME, safeStrerror(ETIME).c_str());
            return ETIME;
        }
        error = pendingError(socket);
    }
    if (error != 0) {
        LOG(logger, DEBUG, "Connect to %s failed: errno=%d (%s)", peer.c_str(), error,
            safeStrerror(error).c_str());
        return error;
    }
    setNonBlocking(socket, true);
    LOG(logger, DEBUG, "Connected to %s in %f seconds", peer.c_str(), secondsSince(start));
    return 0;
}

// `move` makes one transfer without waiting.
template <class Move>
static ssize_t transfer(const char* name, int socket, short event, size_t size, Deadline deadline,
                        Move move) {
    const double limit = secondsLeft(deadline);
    LOG(logger, TRACE, "%s(timeout=%f secs)", name, limit);
    for (;;) {
        const int ready = waitFor(socket, event, deadline);
        if (ready == 0) {
            LOG(logger, DEBUG, "%s(timeout=%f length=%zu): Timeout waiting for response from %s",
                name, limit, size, getPeerName(socket).c_str());
            errno = ETIME;
            return IO_TIMED_OUT;
        }
        // Without an event the other side is gone, and the call says why.
        const ssize_t moved = ready < 0 && errno != 0 ? -1 : move();
        if (moved >= 0) return moved;
        const int error = errno;
        // Another reader was faster, or the datagram was damaged.
        if (ready > 0 && (error == EAGAIN || error == EINTR)) continue;
        LOG(logger, DEBUG, "%s(length=%zu): Error: %s from %s", name, size,
            safeStrerror(error).c_str(), getPeerName(socket).c_str());
        errno = error;
        return -1;
    }
}

ssize_t readWithTimeout(int socket, void* buffer, size_t size, Deadline deadline) {
    return transfer("readWithTimeout", socket, POLLIN, size, deadline,
                    [&] { return recv(socket, buffer, size, MSG_DONTWAIT); });
}

ssize_t writeWithTimeout(int socket, std::string_view bytes, Deadline deadline) {
    return transfer("writeWithTimeout", socket, POLLOUT, bytes.size(), deadline, [&] {
        return send(socket, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    });
}

std::string getPeerName(int socket) {
    sockaddr_in6 address{};
    socklen_t size = sizeof address;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
    return withPort(SockAddr(*reinterpret_cast<const sockaddr*>(&address)));
}

}  // namespace zorv
