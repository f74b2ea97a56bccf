// The DNS servers of this host: which of them are alive, and which one is asked first.
//
// They are the setting "dns.servers", else those of /etc/resolv.conf. A sweep asks them for a sign
// of life; one runs when the list is new and when nobody answered, and threads that need one at the
// same moment share it. In between look-ups keep the books: a server that was silent is left out
// for a while.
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

    // Moves on to the next server that may answer; false at the end. The one before, when it has
    // said nothing at all, is left out from now on.
    bool next();
    // An engine for the current server.
    NSLooker makeLooker(DnsTransport transport);
    // Whether the current server was silent lately. It gets one short try.
    bool isSuspect() const { return m_suspect; }
    // Books what came of the engine's question.
    void recordResult(const NSLooker& looker);
    // There is nothing to ask: `next` returns false, and the current server is not to blame.
    void finish();
    // Whether any server said anything.
    bool anyReplied() const { return m_anyReplied; }

private:
    DnsSvrInfo& current() { return *m_servers[m_next - 1]; }
    static void leaveOut(DnsSvrInfo& server);

    std::vector<std::shared_ptr<DnsSvrInfo>> m_servers;
    size_t m_next = 0;
    Clock::Monotonic m_start{};
    bool m_suspect = false;
    bool m_replied = true;
    bool m_anyReplied = false;
};

}  // namespace zorv
