// The answers that DNS gave lately, "there is none" included. In memory only; every process has its
// own.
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

    // The answer to one question; which pointer counts depends on the kind.
    struct Record {
        HostentPtr host{};
        SrvRecordsPtr services{};
        // Whether the host's addresses were tried.
        RouteCheck routeCheck = RouteCheck::no;
        // Set by `write` for an answer that is new.
        std::optional<Clock::Monotonic> expires{};
        // "There is none", while some server could not be asked. That is kept for seconds only.
        bool isDoubtful = false;
    };

    struct Counters {
        unsigned hits = 0;
        unsigned misses = 0;
    };

    // Nothing when DNS has to be asked. An answer that is too old is given out once more when the
    // background queue can renew it meanwhile.
    std::optional<Record> read(Kind kind, std::string_view name);
    void write(Kind kind, std::string_view name, Record record);
    // Whether there is an answer that hasn't expired.
    bool isFresh(Kind kind, std::string_view name) const;

    void erase(Kind kind, std::string_view name);
    void flush();
    // Appends the contents as text, for diagnostics.
    void dumpCache(std::string& text) const;
    Counters counters() const;

private:
    mutable std::mutex m_mutex;
    std::map<std::string, Record, std::less<>> m_records;
    Counters m_counters;
};

DnsCache& dnsCache();

}  // namespace zorv
