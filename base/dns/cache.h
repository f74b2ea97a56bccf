// The cache of recent DNS answers, negative ones included. It is kept in memory, by each process
// for itself.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/dns/query.h"
#include "base/dns/records.h"
#include "safe/clock.h"

namespace zorv {

class DnsCache final {
public:
    enum class Kind : char { host = 'H', address = 'R', service = 'S' };

    // The answer to one question. `services` is used for Kind::service, `host` for the other kinds.
    struct Record {
        HostentPtr host{};
        SrvRecordsPtr services{};
        // Whether the route check was applied to the host's addresses.
        RouteCheck routeCheck = RouteCheck::no;
        // When the record expires. `write` sets it unless the caller has.
        std::optional<Clock::Monotonic> expires{};
        // Marks a negative answer that was given while some server could not be asked. Such an
        // answer is kept for 5 seconds only.
        bool isDoubtful = false;
    };

    struct Counters {
        unsigned hits = 0;
        unsigned misses = 0;
    };

    // The cached answer, or nothing when DNS has to be asked. An expired answer is still returned
    // when the background queue exists, which is then told to renew it.
    std::optional<Record> read(Kind kind, std::string_view name);
    // Stores an answer. A negative answer is ignored when `dns.cache.negative` is off.
    void write(Kind kind, std::string_view name, Record record);
    // Whether the cache has an answer that hasn't expired.
    bool isFresh(Kind kind, std::string_view name) const;

    void erase(Kind kind, std::string_view name);
    void flush();
    // Appends the cache's contents to `text`, for diagnostics.
    void dumpCache(std::string& text) const;
    Counters counters() const;

private:
    mutable std::mutex m_mutex;
    std::map<std::string, Record, std::less<>> m_records;
    Counters m_counters;
};

DnsCache& dnsCache();

}  // namespace zorv
