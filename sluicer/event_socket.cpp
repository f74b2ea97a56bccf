#include "sluicer/event_socket.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "client/unix_socket.h"
#include "safe/wait.h"

using namespace std::chrono_literals;

void EventSocket::disconnect() {
    if (m_descriptor >= 0) close(m_descriptor);
    m_descriptor = -1;
}

bool EventSocket::mayReportLoss() {
    if (!m_silence.hasPassed()) return false;
    m_silence = Deadline::after(60s);
    return true;
}

bool EventSocket::connect() {
    do {
        m_descriptor =
            connectToSocket("/var/velmorta/event", SOCK_STREAM, m_ending.limit().within(1s));
    } while (!isConnected() && errno == EAGAIN && !m_ending.limit().hasPassed());
    if (isConnected()) {
        CLogWrite(m_log, CLOG_LEVEL_INFO, "Connected to Sentrel daemon.");
        m_silence = Deadline::after({});
        return true;
    }
    const int error = errno;
    if (mayReportLoss())
        CLogWrite(m_log, CLOG_LEVEL_INFO,
                  "Cannot connect to Sentrel daemon. Try again later. (error=%d: %s)", error,
                  strerror(error));
    return false;
}

bool EventSocket::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent =
            ::send(m_descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent >= 0) {
            bytes.remove_prefix(sent);
        } else if (errno == EAGAIN) {
            const int ready = waitFor(m_descriptor, POLLOUT, m_ending.limit().within(1s));
            if (ready < 0 || m_ending.limit().hasPassed()) return false;
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

bool EventSocket::write(std::string_view record) {
    // That the daemon closed a connection only shows now, and it may be back already. What it got
    // of the record went with the connection.
    if (isConnected() && send(record)) return true;
    disconnect();
    if (!connect()) return false;
    if (send(record)) return true;
    const int error = errno;
    if (mayReportLoss())
        CLogWrite(m_log, CLOG_LEVEL_ERROR,
                  "Event lost due to error when writing to Sentrel daemon, err = %d(%s). Please "
                  "check if Sentrel service is running properly.",
                  error, strerror(error));
    disconnect();
    return false;
}
