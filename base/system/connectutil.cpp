#include "base/system/connectutil.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/system/sockaddr.h"
#include "safe/descriptor.h"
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

int pendingError(int socket) {
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

std::string withPort(const SockAddr& address) {
    return address.toString() + ":" + std::to_string(ntohs(address.port()));
}

}  // namespace

int connectNonBlocking(int socket, const sockaddr_in& address, Deadline deadline) {
    const auto start = monotonicNow();
    const auto peer = [&address] { return withPort(SockAddr(address)); };

    int error = connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0
                    ? 0
                    : errno;
    if (error == EINPROGRESS) {
        const int ready = waitFor(socket, POLLOUT, deadline);
        const int waitError = ready < 0 ? errno : 0;
        if (ready == 0) {
            LOG(logger, DEBUG, "Connect to %s timed out (%f secs): errno=%d (%s)", peer().c_str(),
                secondsSince(start), ETIME, safeStrerror(ETIME).c_str());
            return ETIME;
        }
        error = pendingError(socket);
        if (error == 0) error = waitError;
    }
    if (error != 0) {
        LOG(logger, DEBUG, "Connect to %s failed: errno=%d (%s)", peer().c_str(), error,
            safeStrerror(error).c_str());
        return error;
    }
    LOG(logger, DEBUG, "Connected to %s in %f seconds", peer().c_str(), secondsSince(start));
    return 0;
}

int checkTcpConnect(const sockaddr_in& address) {
    const std::chrono::seconds limit =
        Props().getTimeout(PN::QUORAD_TCP_CONNECT_TIMEOUT, defaults::QUORAD_TCP_CONNECT_TIMEOUT);
    const Descriptor probe(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (probe < 0) return 1;
    const int error = connectWithTimeout(probe, address, Deadline::after(limit));
    return error == ETIME ? -1 : error != 0;
}

int connectWithTimeout(int socket, const sockaddr_in& address, Deadline deadline) {
    const int flags = fcntl(socket, F_GETFL);
    fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    const int error = connectNonBlocking(socket, address, deadline);
    if (error == 0) fcntl(socket, F_SETFL, flags);
    return error;
}

namespace {

struct Direction {
    const char* function;
    const char* name;
    short event;
};

// `move` makes one transfer without waiting.
template <class Move>
ssize_t transfer(const Direction& way, int socket, size_t size, Deadline deadline, Move move) {
    const double limit = secondsLeft(deadline);
    LOG(logger, TRACE, "%s(timeout=%f secs)", way.function, limit);
    // There nearly always is room to write, and seldom something to read yet.
    for (bool wait = way.event == POLLIN;; wait = true) {
        const int ready = wait ? waitFor(socket, way.event, deadline) : 1;
        if (ready == 0) {
            LOG(logger, DEBUG, "%s(timeout=%f length=%zu): Timeout waiting for response from %s",
                way.function, limit, size, getPeerName(socket).c_str());
            errno = ETIME;
            return IO_TIMED_OUT;
        }
        // When the other side is gone errno is 0, and the transfer says why.
        const ssize_t moved = ready < 0 && errno != 0 ? -1 : move();
        if (moved >= 0) return moved;
        const int error = errno;
        // Another reader was faster, or the datagram was damaged.
        if (ready > 0 && (error == EAGAIN || error == EINTR)) continue;
        LOG(logger, DEBUG, "%s(length=%zu): %s Error: %s from %s", way.function, size, way.name,
            safeStrerror(error).c_str(), getPeerName(socket).c_str());
        errno = error;
        return -1;
    }
}

}  // namespace

ssize_t readWithTimeout(int socket, void* buffer, size_t size, Deadline deadline) {
    return transfer({"readWithTimeout", "Read", POLLIN}, socket, size, deadline,
                    [&] { return recv(socket, buffer, size, MSG_DONTWAIT); });
}

ssize_t writeWithTimeout(int socket, std::string_view bytes, Deadline deadline) {
    return transfer({"writeWithTimeout", "Write", POLLOUT}, socket, bytes.size(), deadline, [&] {
        return send(socket, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    });
}

std::string getPeerName(int socket) {
    sockaddr_in6 address{};
    socklen_t size = sizeof address;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
    return withPort(SockAddr(*reinterpret_cast<const sockaddr*>(&address)));
}

namespace {

// A reset comes from the host itself.
bool answers(int error) { return error == 0 || error == ECONNRESET; }

// Returns an errno value for each port: 0 when it accepted, ETIMEDOUT when nothing came of it
// before the deadline, or before the first answer when that is enough.
std::vector<int> connectToPorts(const std::string& ip, const std::vector<int>& ports,
                                Deadline deadline, bool untilFirstAnswer) {
    const auto start = monotonicNow();
    std::vector<int> errors(ports.size(), ETIMEDOUT);
    // poll skips descriptors of -1.
    std::vector<pollfd> attempts(ports.size(), pollfd{-1, POLLOUT, 0});
    size_t pending = ports.size();
    const auto end = [&](size_t i, int error) {
        if (error == 0)
            LOG(logger, DEBUG, "Connected to %s:%d in %f seconds", ip.c_str(), ports[i],
                secondsSince(start));
        else
            LOG(logger, DEBUG, "Connect to %s:%d failed: errno=%d (%s)", ip.c_str(), ports[i],
                error, safeStrerror(error).c_str());
        if (attempts[i].fd != -1) close(std::exchange(attempts[i].fd, -1));
        errors[i] = error;
        --pending;
    };

    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = inet_addr(ip.c_str());
    for (size_t i = 0; i < ports.size(); ++i) {
        address.sin_port = htons(static_cast<in_port_t>(ports[i]));
        attempts[i].fd = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        if (attempts[i].fd == -1)
            end(i, errno);
        else if (connect(attempts[i].fd, reinterpret_cast<const sockaddr*>(&address),
                         sizeof address) == 0)
            end(i, 0);
        else if (errno != EINPROGRESS)
            end(i, errno);
    }
    while (pending > 0 && !(untilFirstAnswer && std::ranges::any_of(errors, answers))) {
        const int ready = poll(attempts.data(), attempts.size(), deadline.pollTimeout());
        if (ready < 0 ? errno != EINTR : ready == 0 && deadline.hasPassed()) break;
        for (size_t i = 0; i < attempts.size() && ready > 0; ++i)
            if (attempts[i].revents != 0) end(i, pendingError(attempts[i].fd));
    }
    for (size_t i = 0; i < attempts.size(); ++i)
        if (attempts[i].fd != -1) end(i, ETIMEDOUT);
    return errors;
}

}  // namespace

int CheckIPAliveWithTimeout(const std::string& ip, const std::vector<int>& ports,
                            Deadline deadline) {
    const std::vector<int> errors = connectToPorts(ip, ports, deadline, true);
    if (errors.empty() || std::ranges::any_of(errors, answers)) return 0;
    return std::ranges::count(errors, ETIMEDOUT) > 0 ? ETIMEDOUT : errors.back();
}

std::vector<int> CheckGoodPort(const std::string& ip, const std::vector<int>& ports,
                               Deadline deadline) {
    const std::vector<int> errors = connectToPorts(ip, ports, deadline, false);
    std::vector<int> good;
    for (size_t i = 0; i < ports.size(); ++i)
        if (errors[i] == 0) good.push_back(ports[i]);
    return good;
}

}  // namespace zorv
