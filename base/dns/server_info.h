// The state and statistics of one DNS server. The mutex of the server list guards them.
#pragma once

#include <chrono>
#include <ctime>
#include <string>

#include "base/dns/looker.h"
#include "safe/clock.h"

namespace zorv {

struct DnsSvrInfo {
    struct Results {
        unsigned success = 0;
        unsigned noSuchName = 0;
        unsigned truncations = 0;
        unsigned ioFailures = 0;
        unsigned timeouts = 0;
        unsigned failures = 0;
        unsigned serverFail = 0;
    };

    explicit DnsSvrInfo(std::string address) : ip(std::move(address)) {}

    // Counts one question with its NSLooker status and the time that it took.
    void record(DnsTransport transport, int status, std::chrono::duration<double> elapsed);
    std::string toString() const;

    const std::string ip;
    bool alive = true;
    Results udp;
    Results tcp;
    Clock::Monotonic lastTried{};
    time_t lastQueryTime = 0;
    int lastDnsCode = NSLooker::NOT_ASKED;
    std::chrono::duration<double> averageTime{};
};

}  // namespace zorv
