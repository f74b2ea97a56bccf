// The connection to the audit daemon's event socket. It is opened when there is a record to send.
#pragma once

#include <atomic>
#include <chrono>
#include <span>
#include <string_view>

#include "client/clog.h"
#include "safe/deadline.h"

// The program's shutdown. After a signal has requested it, the pending records get one more second.
class Ending final {
public:
    // Requests the shutdown. Safe to call from a signal handler.
    void request() { m_isRequested = true; }
    bool isRequested() const { return m_isRequested; }
    // Returns the deadline for all remaining work: "never" until the shutdown is requested.
    Deadline limit() {
        if (m_isRequested && m_limit.isNever()) m_limit = Deadline::after(std::chrono::seconds(1));
        return m_limit;
    }

private:
    std::atomic<bool> m_isRequested = false;
    static_assert(std::atomic<bool>::is_always_lock_free);
    Deadline m_limit = Deadline::never();
};

class EventSocket final {
public:
    // A daemon that is running but busy is waited for without limit, until `ending` is requested.
    EventSocket(const CLogHandle& log, Ending& ending) : m_log(log), m_ending(ending) {}
    EventSocket(const EventSocket&) = delete;
    EventSocket& operator=(const EventSocket&) = delete;
    ~EventSocket() { disconnect(); }

    // Sends `records` in order and returns how many were written completely; the rest are lost.
    // When the daemon goes away, this waits up to a second for it to return. After that second,
    // records are dropped at once until it is back. Losses are logged at most once a minute.
    size_t write(std::span<const std::string_view> records);

    bool isConnected() const { return m_descriptor >= 0; }
    void disconnect();

private:
    bool connect();
    size_t send(std::span<const std::string_view> records);
    bool waitForReturn();
    bool mayReportLoss();

    const CLogHandle& m_log;
    Ending& m_ending;
    int m_descriptor = -1;
    // Records wait for an absent daemon until this time. "Never" while the daemon accepts records.
    Deadline m_patience = Deadline::never();
    // Dropped records are not logged before this time.
    Deadline m_silence = Deadline::after({});
};
