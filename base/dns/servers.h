// The DNS servers of this host: which of them are alive, and which one is asked first.
//
// They are the setting "dns.servers", else those of /etc/resolv.conf. A sweep asks them for a sign
// of life; one runs when the list is new and when nobody answered, and threads that need one at the
// same moment share it. In between, a server that leaves a question unanswered is asked for a sign
// of life too, and is left out for a while only if it gives none.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/dns/looker.h"
#include "base/dns/server_info.h"
#include "safe/clock.h"
#include "safe/deadline.h"

namespace zorv {

// Whether the last sweep found a server that answers. Before any sweep `isDnsUp` says no, and
// `isDnsAlive` yes: nothing is known to be wrong.
bool isDnsUp();
bool isDnsAlive();

// `fast` stops at the first server that answers, `deep` asks all and takes the quickest.
enum class SweepDepth : uint8_t { fast, deep };

// Returns the server to ask first. Throws DNSUnavailableException when none answers, or none did a
// moment ago.
std::string sweep(SweepDepth depth, Deadline deadline = Deadline::never());

// Forgets the servers and the cache; the next look-up reads the list and sweeps.
void flushDnsServers();
// The same, at once. Throws as `sweep`.
void rebuildServerList();

// Sweeps when the last time is long ago; always with `force`. Throws as `sweep`.
void resweepIfDue(bool force);
// For a timer of a long-running program: sweeps when that is due, and returns the seconds until the
// next call.
long periodicDnsResweep();

// The server that is asked first, and an engine for it. Both sweep when that wasn't done yet, and
// throw as `sweep`.
std::string FindGoodDnsServer(bool forceSweep);
std::unique_ptr<NSLooker> favoriteServerLooker(DnsTransport transport, bool forceSweep);

// Servers, statistics and cache contents for diagnostics.
std::string dnsServersStateText();

// The servers as one look-up goes through them.
class DnsServers final {
public:
    // Waits for the first sweep over a new list. Throws as `sweep`.
    explicit DnsServers(Deadline deadline);

    // Moves on to the next server that may answer; false at the end. The one before is probed first
    // if it has said nothing at all.
    bool next();
    // The current server's share of the time, which leaves as much for each server behind it and
    // for `spareShares` more.
    Deadline shareOfTime(size_t spareShares) const;
    // An engine for the current server.
    NSLooker makeLooker(DnsTransport transport);
    // Books what came of the engine's question.
    void recordResult(const NSLooker& looker);
    // There is nothing to ask: `next` returns false, and the current server is not to blame.
    void finish();
    // Whether any server has answered the question or a probe.
    bool anyAlive() const { return m_anyAlive; }
    // Whether a server was passed over because it is left out.
    bool anySkipped() const { return m_anySkipped; }

private:
    DnsSvrInfo& current() { return *m_servers[m_next - 1]; }
    // Asks the current server for a sign of life, and takes it in or leaves it out.
    bool probe();

    const Deadline m_deadline;
    std::vector<std::shared_ptr<DnsSvrInfo>> m_servers;
    size_t m_next = 0;
    Clock::Monotonic m_start{};
    bool m_replied = true;
    bool m_anyAlive = false;
    bool m_anySkipped = false;
};

}  // namespace zorv
