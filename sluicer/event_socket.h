// The way to the audit daemon. It is opened when a record has to go there.
#pragma once

#include <atomic>
#include <chrono>
#include <span>
#include <string_view>

#include "client/clog.h"
#include "safe/deadline.h"

// The end of the program. A signal asks for it, and what is under way has a second to get through.
class Ending final {
public:
    // For signal handlers.
    void request() { m_isRequested = true; }
    bool isRequested() const { return m_isRequested; }
    // When everything has to be over; never unless the end was asked for.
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
    // A daemon that is busy is waited for until the program ends.
    EventSocket(const CLogHandle& log, Ending& ending) : m_log(log), m_ending(ending) {}
    EventSocket(const EventSocket&) = delete;
    EventSocket& operator=(const EventSocket&) = delete;
    ~EventSocket() { disconnect(); }

    // Returns how many of the records, from the first on, went whole to a daemon that was there.
    // When the daemon is first missed, this waits a second for its return; after that, records are
    // dropped at once until it is back. Why not all were written, the log tells once a minute.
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
    // Until when records wait for a daemon that is away; never while it takes records.
    Deadline m_patience = Deadline::never();
    // Dropped records are not logged before this time.
    Deadline m_silence = Deadline::after({});
};
