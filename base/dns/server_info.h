// What is known of one DNS server. Guarded by the list that it belongs to.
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

    // Books a question: the engine's status and how long it took.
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
