#include "sluicer/event_socket.h"

#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <iterator>
#include <thread>

#include "safe/unix_socket.h"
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
    if (!isConnected()) return false;
    CLogWrite(m_log, CLOG_LEVEL_INFO, "Connected to Sentrel daemon.");
    m_silence = Deadline::after({});
    return true;
}

// Pauses before the next try. False when the daemon has been away for too long.
bool EventSocket::waitForReturn() {
    if (m_patience.isNever()) m_patience = Deadline::after(1s);
    if (m_patience.hasPassed() || m_ending.limit().hasPassed()) return false;
    std::this_thread::sleep_for(10ms);
    return true;
}

size_t EventSocket::send(std::span<const std::string_view> records) {
    size_t done = 0;
    size_t sentOfNext = 0;
    while (done < records.size()) {
        iovec parts[16];
        msghdr message{};
        message.msg_iov = parts;
        for (size_t i = done; i < records.size() && message.msg_iovlen < std::size(parts); ++i)
            parts[message.msg_iovlen++] = {const_cast<char*>(records[i].data()), records[i].size()};
        parts[0] = {static_cast<char*>(parts[0].iov_base) + sentOfNext,
                    parts[0].iov_len - sentOfNext};

        const ssize_t sent = sendmsg(m_descriptor, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent >= 0) {
            sentOfNext += sent;
            for (; done < records.size() && sentOfNext >= records[done].size(); ++done)
                sentOfNext -= records[done].size();
        } else if (errno == EAGAIN) {
            const int ready = waitFor(m_descriptor, POLLOUT, m_ending.limit().within(1s));
            if (ready < 0 || m_ending.limit().hasPassed()) return done;
        } else if (errno != EINTR) {
            return done;
        }
    }
    return done;
}

size_t EventSocket::write(std::span<const std::string_view> records) {
    size_t written = 0;
    while (written < records.size()) {
        const bool isNew = !isConnected();
        if (isNew && !connect()) {
            const int error = errno;
            if (waitForReturn()) continue;
            if (mayReportLoss())
                CLogWrite(m_log, CLOG_LEVEL_INFO,
                          "Cannot connect to Sentrel daemon. Try again later. (error=%d: %s)",
                          error, strerror(error));
            break;
        }
        const size_t sent = send(records.subspan(written));
        written += sent;
        if (sent > 0) m_patience = Deadline::never();
        if (written == records.size()) break;

        // A connection that the daemon closed only fails now, and the daemon may have restarted
        // since. A partly sent record is lost with the connection, so it is sent again whole.
        const int error = errno;
        disconnect();
        if (!isNew || sent > 0 || waitForReturn()) continue;
        if (mayReportLoss())
            CLogWrite(m_log, CLOG_LEVEL_ERROR,
                      "Event lost due to error when writing to Sentrel daemon, err = %d(%s). "
                      "Please check if Sentrel service is running properly.",
                      error, strerror(error));
        break;
    }
    return written;
}
