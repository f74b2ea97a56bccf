// The DNS servers of this host: which of them are alive, and which one is asked first (the
// favorite).
//
// The servers are those of `dns.servers`, else those of /etc/resolv.conf. A sweep probes them to
// find the favorite. It runs when the list is new and when no server answered a question; threads
// that need a sweep at the same moment share it. Between sweeps, a server that leaves a question
// unanswered is probed, and is left out for a while only when the probe fails too.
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

// Whether the last sweep found a server that answers. The two differ before the first sweep:
// `isDnsUp` is false then, and `isDnsAlive` true.
bool isDnsUp();
bool isDnsAlive();

// A `fast` sweep stops at the first server that answers; a `deep` one probes all servers and takes
// the quickest.
enum class SweepDepth : uint8_t { fast, deep };

// Probes the servers and returns the new favorite. Throws DNSUnavailableException when no server
// answers, or when a sweep has failed within `dns.dead.resweep.interval`.
std::string sweep(SweepDepth depth, Deadline deadline = Deadline::never());

// Forgets the servers and empties the DNS cache. The next look-up reads the list again and sweeps.
void flushDnsServers();
// Like `flushDnsServers`, but reads the list and sweeps at once. Throws as `sweep` does.
void rebuildServerList();

// Sweeps when `force` is set or the last sweep is older than `dns.alive.resweep.interval` (while
// DNS is down: `dns.dead.resweep.interval`). Throws as `sweep` does.
void resweepIfDue(bool force);
// Calls `resweepIfDue` and returns the seconds until the next call. It is meant for a timer of a
// long-running program.
long periodicDnsResweep();

// The favorite server, and a query engine for it. Both sweep when `forceSweep` is set or there has
// been no sweep yet, and throw as `sweep` does.
std::string FindGoodDnsServer(bool forceSweep);
std::unique_ptr<NSLooker> favoriteServerLooker(DnsTransport transport, bool forceSweep);

// A text with the servers, their statistics and the cache's contents, for diagnostics.
std::string dnsServersStateText();

// One look-up's walk through the server list, beginning with the favorite.
class DnsServers final {
public:
    // Copies the server list; a new list is swept first. Throws as `sweep` does.
    explicit DnsServers(Deadline deadline);

    // Moves on to the next server that may answer, and returns false at the end. When the previous
    // server has sent no reply at all, it is probed first.
    bool next();
    // The deadline for the current server. The remaining time is divided equally among this server,
    // the live servers after it, and `spareShares` more shares.
    Deadline shareOfTime(size_t spareShares) const;
    // A query engine for the current server.
    NSLooker makeLooker(DnsTransport transport);
    // Counts the result of the looker's last question in the current server's statistics.
    void recordResult(const NSLooker& looker);
    // Ends the walk without blaming the current server: `next` returns false from now on.
    void finish();
    // Whether any server has answered the question or a probe.
    bool anyAlive() const { return m_anyAlive; }
    // Whether a server was skipped because it counts as dead.
    bool anySkipped() const { return m_anySkipped; }

private:
    DnsSvrInfo& current() { return *m_servers[m_next - 1]; }
    // Probes the current server and marks it as alive or dead. Returns whether it answered.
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
