/*
 * Keeps the process's list of DNS servers and decides which one is asked first. A sweep probes the
 * servers and moves its winner, the favorite, to the front. A DnsServers object copies the list
 * for one look-up and walks it with next(); makeLooker() and recordResult() belong in pairs and
 * feed the outcome back into the shared state. A flush empties the list and raises its generation,
 * and the next sweep reads the configuration again. Probes run without the list's mutex, so a
 * sweep compares generations before it stores its choice.
 */
#include "base/dns/servers.h"

#include <errno.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/dns/cache.h"
#include "base/dns/resolv_conf.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/mutex.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("dns.resolver");

using ServerPtr = std::shared_ptr<DnsSvrInfo>;
using std::chrono::seconds;

constexpr const char* FAVORITE_SETTING = "dns.server";
constexpr const char* SWEEP_TIMED_OUT = "timeout during DNS server sweep";

// A finished sweep counts in `total`, in `fast` or `deep`, and in `okay` or `failed`. A flush
// doesn't reset the counters, and joinSweep() compares `total` to see whether a sweep ended while
// it waited.
struct SweepCounters {
    unsigned total = 0;
    unsigned fast = 0;
    unsigned deep = 0;
    unsigned okay = 0;
    unsigned failed = 0;
    unsigned flushes = 0;
};

// Where the server list came from. When this changes, the list has to be read again.
struct Source {
    // The configured server list; when it is empty, the servers come from /etc/resolv.conf.
    std::string setting;
    timespec modified{};  // of /etc/resolv.conf, when the setting is empty

    bool operator==(const Source& other) const {
        return setting == other.setting && modified.tv_sec == other.modified.tv_sec &&
               modified.tv_nsec == other.modified.tv_nsec;
    }
};

// The mutex also guards the contents of the listed servers. These are shared pointers, so a sweep
// or look-up that still works on its copy keeps its servers after a flush.
struct ServerList {
    std::mutex mutex;
    std::condition_variable sweepEnded;
    // Set by joinSweep() for the one caller that is to sweep, and reset by SweepEnd.
    bool sweeping = false;
    // Whether a sweep has ended since the list was read.
    bool swept = false;
    // Raised by each flush. A sweep that began under an older generation starts over with the new
    // list.
    unsigned generation = 0;
    std::vector<ServerPtr> servers;
    // A failed sweep leaves the old value here, so it names a working server only while isDnsUp()
    // holds.
    std::string favorite;
    // Empty after a flush, which makes the next sweep due at once.
    std::optional<Clock::Monotonic> lastSweep;
    time_t lastSweepShown = 0;
    SweepCounters sweeps;
    std::optional<Source> source;
    Clock::Monotonic sourceChecked{};
};

// The list is never destroyed, since look-ups also happen while the program starts and ends.
ServerList& list() {
    static ServerList& only = *new ServerList;
    return only;
}

// Both flags follow DnsAlive() but start differently: before its first call, isDnsUp() says no and
// isDnsAlive() says yes. A flush clears only this one.
std::atomic<bool> reportedUp{false};
std::atomic<bool> notKnownDead{true};

seconds timeSetting(std::string_view key, int64_t otherwise) {
    return seconds(Props().getTime(key, 's', otherwise));
}

seconds deadResweepInterval() { return timeSetting(PN::DNS_DEAD_RESWEEP_INTERVAL, 60); }

[[noreturn]] void throwDown() { throw DNSUnavailableException("DNS is down"); }

void DnsAlive(bool up) {
    // Has to come before the early return: `reportedUp` starts as false, so a first report of a
    // dead DNS changes nothing there.
    notKnownDead = up;
    // The exchange lets only the caller that really changes the state log it and flush the cache.
    if (reportedUp.exchange(up) == up) return;
    LOG(logger, DEBUG, "DNS is %s", up ? "alive" : "dead");
    dnsCache().flush();
}

// Moves the server `ip` to the front of the list. Returns false when it was the favorite already or
// isn't listed. The caller holds the list's mutex.
bool setFavorite(ServerList& all, const std::string& ip) {
    const auto found =
        std::ranges::find(all.servers, ip, [](const ServerPtr& server) { return server->ip; });
    if (found == all.servers.end()) return false;
    // The others keep their order: with C chosen, A B C becomes C A B.
    std::rotate(all.servers.begin(), found, found + 1);
    return std::exchange(all.favorite, ip) != ip;
}

void logFavorite(const std::string& ip) {
    LOG(logger, DEBUG, "Favorite DNS server is %s", ip.c_str());
}

// Stores the favorite as a setting, so that the next process starts with the same server.
void storeFavorite(const std::string& ip) {
    // Only root writes the setting, and only when it differs from the stored one.
    if (geteuid() != 0 || loadSettingWithDefault(FAVORITE_SETTING, "") == ip) return;
    try {
        saveSetting(FAVORITE_SETTING, ip, SettingAccess::open, true, true);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "The favorite DNS server is not kept: %s", e.what());
    }
}

void logChange(const Source& before, const Source& now) {
    if (now.setting.empty())
        LOG(logger, DEBUG, "%s",
            before.setting.empty() ? "/etc/resolv.conf has changed"
                                   : "Changed to use /etc/resolv.conf");
    else if (before.setting.empty())
        LOG(logger, DEBUG, "Changed to use velmorix.conf");
    else
        LOG(logger, DEBUG, "DNS server list has changed (old=%s) (new=%s)", before.setting.c_str(),
            now.setting.c_str());
}

void checkDnsServersChanged() {
    const seconds interval = timeSetting(PN::DNS_CHANGE_CHECK_INTERVAL, 5);
    Source now{Props().getProperty(PN::DNS_SERVERS), {}};
    const bool fromFile = now.setting.empty();
    ServerList& all = list();
    {
        const std::lock_guard hold(all.mutex);
        const bool wasFromFile = all.source && all.source->setting.empty();
        // Only the check of the file is limited to one per interval. A change of the property, or
        // a switch between property and file, is noticed at every call.
        if (fromFile && wasFromFile && monotonicNow() - all.sourceChecked < interval) return;
    }
    struct stat status;
    // Without the file the time stays 0, so its appearance or removal counts as a change too.
    if (fromFile && stat("/etc/resolv.conf", &status) == 0) now.modified = status.st_mtim;
    std::optional<Source> before;
    {
        const std::lock_guard hold(all.mutex);
        all.sourceChecked = monotonicNow();
        // When several threads see the same change, the exchange hands the old source to only one
        // of them, and only that one flushes. The first check of all has nothing to compare and
        // just stores the source.
        before = std::exchange(all.source, now);
    }
    if (!before || *before == now) return;
    logChange(*before, now);
    flushDnsServers();
}

// A copy of the server list, on which one sweep works without the mutex.
struct SweepList {
    explicit SweepList(const ServerList& all)
        : servers(all.servers), generation(all.generation), sweepsBefore(all.sweeps.total) {}

    // The copy shares its entries with the list, so what a sweep records here shows up there as
    // well.
    std::vector<ServerPtr> servers;
    unsigned generation;
    unsigned sweepsBefore;
};

// Returns the server list, and reads it from the configuration first when it is empty.
SweepList fillServerList() {
    ServerList& all = list();
    {
        const std::lock_guard hold(all.mutex);
        // A list that was not flushed is swept again as it stands, and its servers keep their
        // statistics.
        if (!all.servers.empty()) return SweepList(all);
    }
    std::vector<std::string> addresses = *Props().getValueList(PN::DNS_SERVERS);
    if (addresses.empty()) addresses = GenericDNSConfig::readConfig();
    const std::string favorite = loadSettingWithDefault(FAVORITE_SETTING, "");

    std::unique_lock held(all.mutex);
    all.servers.clear();
    for (std::string& address : addresses)
        all.servers.push_back(std::make_shared<DnsSvrInfo>(std::move(address)));
    // With the stored favorite at the front, a fast sweep probes it first and ends there if it
    // answers.
    const bool applied = setFavorite(all, favorite);
    SweepList filled(all);
    held.unlock();
    if (applied)
        logFavorite(favorite);
    else if (!favorite.empty())
        LOG(logger, DEBUG, "Discarding favorite DNS server (not in list) %s", favorite.c_str());
    return filled;
}

// Probes a server by asking for this host's name. Any answer counts, so a name that is too long for
// DNS may be cut.
bool IsDnsServerAlive(const std::string& server, seconds timeout, DnsTransport transport,
                      Deadline deadline) {
    // The last byte is never written, so a name that was cut is still terminated.
    char name[64] = "";
    if (gethostname(name, sizeof name - 1) != 0 && errno != ENAMETOOLONG) {
        DnsAlive(false);
        throw SystemException("cannot get my hostname", 0);
    }
    NSLooker looker(server, timeout, transport);
    // TryAgainException comes from a server that replied but couldn't tell, so it falls through to
    // the success below. A false result doesn't show whether the server is dead or the deadline
    // came first; both callers check the deadline for that.
    try {
        looker.lookup(
            name, Props().getBool(PN::QUORAD_DNS_CACHINGSERVER, defaults::QUORAD_DNS_CACHINGSERVER),
            deadline);
    } catch (const TryAgainException&) {
    } catch (const BSDSocketsException& e) {
        LOG(logger, WARN, "DNS server %s is down. (ErrCode: %d) : %s", server.c_str(), e.rc(),
            safeStrerror(e.rc()).c_str());
        return false;
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "DNS server %s is down. (err: %s) ", server.c_str(), e.what());
        return false;
    }
    return true;
}

// The configured time-outs, one for each try.
std::vector<seconds> timeoutsOf(DnsTransport transport) {
    // With the defaults, a silent server costs up to 1 second over TCP, and up to 1 + 2 + 4 = 7
    // seconds over UDP.
    const ValueListPtr texts = transport == DnsTransport::tcp
                                   ? Props().getValueList(PN::DNS_TCP_TIMEOUT, "1")
                                   : Props().getValueList(PN::DNS_UDP_TIMEOUTS, "1, 2, 4");
    std::vector<seconds> timeouts;
    for (const std::string& text : *texts) timeouts.emplace_back(stringToInt64(text));
    return timeouts;
}

// One round over the servers, with the time that each probe may take.
struct Pass {
    DnsTransport transport;
    seconds timeout;
};

std::vector<Pass> sweepPattern() {
    const ValueListPtr items = Props().getValueList(PN::DNS_SWEEP_PATTERN, "t1,u1,u1,t2,u2,u2");
    std::vector<Pass> passes;
    for (const std::string& item : *items) {
        if (item.size() < 2) {
            LOG(logger, DEBUG, "invalid sweep pattern : %s", item.c_str());
            continue;
        }
        // Any other first letter means UDP. The default pattern starts with TCP and 1 second, then
        // makes two rounds over UDP with 1 second, and repeats this with 2 seconds.
        const bool tcp = item[0] == 't' || item[0] == 'T';
        passes.push_back({tcp ? DnsTransport::tcp : DnsTransport::udp,
                          seconds(stringToInt64(std::string_view(item).substr(1)))});
    }
    return passes;
}

// How many servers a pass probes. `dns.startup.server.sweep.count` limits that while the agent
// starts on a joined host.
size_t serversPerPass(unsigned sweepsSoFar) {
    const int limit = Props().getInt(PN::DNS_STARTUP_SERVER_SWEEP_COUNT, 0);
    // `sweepsSoFar` counts finished sweeps, so a setting of 2 limits the first three: those with
    // 0, 1 and 2 before them.
    const bool starting = sweepsSoFar <= Props().getUInt(PN::DNS_STARTUP_SWEEP_COUNT,
                                                         defaults::DNS_STARTUP_SWEEP_COUNT);
    const bool limited = limit > 0 && starting &&
                         containsNoCase(program_invocation_short_name, "quorad") && joined();
    return limited ? static_cast<size_t>(limit) : SIZE_MAX;
}

// Probes the servers pass by pass. Returns the chosen server, or an empty text when none answers.
std::string probeServers(const std::vector<ServerPtr>& servers, SweepDepth depth, size_t perPass,
                         Deadline deadline) {
    // A fast sweep takes the first server that answers. A deep one finishes the pass and takes the
    // quickest: of answers after 30 ms and 12 ms, the second.
    std::string chosen;
    auto best = Clock::Monotonic::duration::max();
    for (const Pass& pass : sweepPattern()) {
        for (size_t i = 0; i < servers.size(); ++i) {
            // This ends only the current pass. The next one starts at the first server again, so
            // servers behind the limit aren't probed in this sweep.
            if (i == perPass) {
                LOG(logger, DEBUG, "Ending DNS sweep at startup after %zu servers", perPass);
                break;
            }
            DnsSvrInfo& server = *servers[i];
            const auto start = monotonicNow();
            const bool alive = IsDnsServerAlive(server.ip, pass.timeout, pass.transport, deadline);
            // A server that had less time than its pass allows is not known to be dead.
            if (!alive && deadline.hasPassed()) throw TimeoutException(SWEEP_TIMED_OUT, 0);
            const auto elapsed = monotonicNow() - start;
            {
                // The mutex is taken only to store the result, so look-ups can go on while a probe
                // waits.
                const std::lock_guard hold(list().mutex);
                server.record(pass.transport, alive ? NSLooker::NO_ERROR : NSLooker::TIMED_OUT,
                              elapsed);
                server.alive = alive;
            }
            LOG(logger, DEBUG,
                alive ? "DNS server %s responded in %f sec"
                      : "DNS server %s is dead. Gaveup after %f sec",
                server.ip.c_str(), std::chrono::duration<double>(elapsed).count());
            if (!alive || elapsed >= best) continue;
            chosen = server.ip;
            if (depth == SweepDepth::fast) return chosen;
            best = elapsed;
        }
        // Further passes run only as long as no server has answered.
        if (!chosen.empty()) break;
    }
    return chosen;
}

// Servers that answered come first, the quickest at the front.
void sortBySpeed(std::vector<ServerPtr>& servers) {
    // False sorts before true, so a last code of NO_ERROR comes first, and the average decides
    // among equals. The caller holds the list's mutex.
    std::ranges::sort(servers, {}, [](const ServerPtr& server) {
        return std::pair(server->lastDnsCode != NSLooker::NO_ERROR, server->averageTime);
    });
}

// Lets the caller share a sweep that is running or has just ended, and returns that sweep's server.
// Returns nothing when the caller has to sweep itself; `all.sweeping` is set then.
std::optional<std::string> joinSweep(ServerList& all, Deadline deadline) {
    const seconds pause = timeSetting(PN::DNS_RESWEEP_INTERVAL, 5);
    const seconds deadPause = deadResweepInterval();
    const unsigned startupSweeps =
        Props().getUInt(PN::DNS_STARTUP_SWEEP_COUNT, defaults::DNS_STARTUP_SWEEP_COUNT);

    std::unique_lock held(all.mutex);
    // If the total differs after the wait, a sweep has ended meanwhile and its result is fresh
    // enough to share.
    const unsigned sweepsBefore = all.sweeps.total;
    while (all.sweeping) {
        // Each wake-up leads back to the loop's condition; only a passed deadline gives up.
        if (waitForSignal(all.sweepEnded, held, deadline) || !deadline.hasPassed()) continue;
        held.unlock();
        throw TimeoutException(SWEEP_TIMED_OUT, 0);
    }
    const auto isRecent = [&](seconds interval) {
        return all.lastSweep && monotonicNow() - *all.lastSweep < interval;
    };
    // `swept` is false after a flush, so a result for the old list is never shared. A recent sweep
    // is shared only once the startup sweeps are over: with the default pause of 5 seconds, a call
    // 3 seconds later then gets its server.
    const bool shared = all.swept && (all.sweeps.total != sweepsBefore ||
                                      (all.sweeps.total > startupSweeps && isRecent(pause)));
    // While DNS is down, callers fail at once instead of sweeping again, until the interval for
    // dead servers has passed or a flush has cleared `lastSweep`.
    if (!shared && (isDnsUp() || !isRecent(deadPause))) {
        // Set under the same lock as the test above, so that two callers can't both start a sweep.
        all.sweeping = true;
        return std::nullopt;
    }
    const std::string found = isDnsUp() ? all.favorite : "";
    held.unlock();
    if (found.empty()) throwDown();
    return found;
}

// Ends the sweep on every way out of sweep(), exceptions included. Otherwise `sweeping` would stay
// set, and later callers would wait until their deadlines.
class SweepEnd final {
public:
    explicit SweepEnd(ServerList& all) : m_list(all) {}
    SweepEnd(const SweepEnd&) = delete;
    SweepEnd& operator=(const SweepEnd&) = delete;
    ~SweepEnd() {
        const std::lock_guard hold(m_list.mutex);
        m_list.sweeping = false;
        m_list.sweepEnded.notify_all();
    }

private:
    ServerList& m_list;
};

}  // namespace

bool isDnsUp() { return reportedUp; }

bool isDnsAlive() { return notKnownDead; }

std::string sweep(SweepDepth depth, Deadline deadline) {
    ServerList& all = list();
    if (const auto found = joinSweep(all, deadline)) return *found;
    const SweepEnd end(all);

    std::string chosen;
    bool changed;
    for (;;) {
        const SweepList now = fillServerList();
        chosen = probeServers(now.servers, depth, serversPerPass(now.sweepsBefore), deadline);
        // The lock lasts only for this turn of the loop, so it is released before the cache is
        // flushed and the favorite is stored.
        const std::lock_guard hold(all.mutex);
        // The list was replaced meanwhile, so the new one has to be swept.
        if (now.generation != all.generation) continue;
        all.swept = true;
        all.lastSweep = monotonicNow();
        all.lastSweepShown = wallSeconds();
        ++all.sweeps.total;
        ++(depth == SweepDepth::deep ? all.sweeps.deep : all.sweeps.fast);
        ++(chosen.empty() ? all.sweeps.failed : all.sweeps.okay);
        // Sorting has to come before setFavorite(). The averages move slowly, so the quickest
        // server of this sweep need not have the lowest average and could lose the front place
        // again.
        if (depth == SweepDepth::deep) sortBySpeed(all.servers);
        changed = setFavorite(all, chosen);
        break;
    }
    // Has to happen before `end` wakes the waiting callers, since joinSweep() asks isDnsUp()
    // whether the shared sweep found a server.
    DnsAlive(!chosen.empty());
    if (chosen.empty()) {
        LOG(logger, WARN, "No working DNS servers found during %s sweep",
            depth == SweepDepth::deep ? "Deep" : "Fast");
        throwDown();
    }
    if (changed) logFavorite(chosen);
    storeFavorite(chosen);
    LOG(logger, DEBUG, "selected %s", chosen.c_str());
    return chosen;
}

void flushDnsServers() {
    ServerList& all = list();
    {
        const std::lock_guard hold(all.mutex);
        all.servers.clear();
        all.favorite.clear();
        all.lastSweep.reset();
        all.swept = false;
        // Makes a sweep that is running now discard its choice and start over.
        ++all.generation;
        ++all.sweeps.flushes;
        // The next successful sweep then counts as a change to "up" and flushes the cache once
        // more, which drops answers stored in between.
        reportedUp = false;
    }
    dnsCache().flush();
}

void rebuildServerList() {
    // The flush clears `swept` and `lastSweep`, so the sweep below can't be answered with an older
    // result.
    flushDnsServers();
    sweep(SweepDepth::fast);
}

void resweepIfDue(bool force) {
    // Read before the check below, whose flush would clear it. A changed list then still gets a
    // deep sweep if DNS was up.
    const bool up = isDnsUp();
    const seconds interval =
        up ? timeSetting(PN::DNS_ALIVE_RESWEEP_INTERVAL, 3600) : deadResweepInterval();
    checkDnsServersChanged();
    {
        ServerList& all = list();
        const std::lock_guard hold(all.mutex);
        if (!force && all.lastSweep && monotonicNow() - *all.lastSweep <= interval) return;
    }
    sweep(up ? SweepDepth::deep : SweepDepth::fast);
}

// The result is the interval for a dead DNS in seconds, 60 by default, even while DNS is up. A
// sweep that finds no server leaves by an exception instead.
long periodicDnsResweep() {
    resweepIfDue(false);
    return deadResweepInterval().count();
}

std::string FindGoodDnsServer(bool forceSweep) {
    if (forceSweep) return sweep(SweepDepth::fast);
    // Constructed only for its effect: it checks the configuration for changes and makes sure that
    // the list has been swept.
    const DnsServers loaded(Deadline::never());
    const std::lock_guard hold(list().mutex);
    return list().favorite;
}

std::unique_ptr<NSLooker> favoriteServerLooker(DnsTransport transport, bool forceSweep) {
    return std::make_unique<NSLooker>(FindGoodDnsServer(forceSweep), timeoutsOf(transport),
                                      transport);
}

static std::string dnsServerInfoText() {
    const ServerList& all = list();
    const DnsCache::Counters cache = dnsCache().counters();
    const std::lock_guard hold(list().mutex);
    const SweepCounters& sweeps = all.sweeps;
    std::string text = "=======DNS Server Info=======\n";
    text += "Last Sweep:    " + timeToString(all.lastSweepShown) + "\n";
    const std::pair<const char*, unsigned> counters[] = {
        {"Total Sweeps:  ", sweeps.total},  {"Fast Sweeps:   ", sweeps.fast},
        {"Deep Sweeps:   ", sweeps.deep},   {"Okay Sweeps:   ", sweeps.okay},
        {"Failed Sweeps: ", sweeps.failed}, {"Cache Hits:    ", cache.hits},
        {"Cache Misses:  ", cache.misses},  {"DNS Flushes:   ", sweeps.flushes},
    };
    for (const auto& [label, count] : counters) text += label + std::to_string(count) + "\n";
    text += "\n=======DNS Server List=======\n";
    for (const ServerPtr& server : all.servers) text += server->toString();
    return text;
}

std::string dnsServersStateText() {
    std::string used;
    try {
        used = FindGoodDnsServer(false);
        if (loadSettingWithDefault(FAVORITE_SETTING, "") != used) FindGoodDnsServer(true);
    } catch (const ZORVException&) {
        // Without a working server the report still goes on with the counters and the list.
        used = "<unavailable>";
    }
    std::string text = "=======DNS Servers State==========\n";
    text += " DNS Server Used: " + used + "\n";
    text += std::string(" DNS Status: ") + (isDnsUp() ? "Up" : "Down") + "\n\n";
    text += dnsServerInfoText() + "\n";
    dnsCache().dumpCache(text);
    return text + "\n";
}

DnsServers::DnsServers(Deadline deadline) : m_deadline(deadline) {
    ServerList& all = list();
    for (;;) {
        checkDnsServersChanged();
        {
            const std::lock_guard hold(all.mutex);
            m_servers = all.servers;
            // `swept` is also set after a failed sweep, so the copy may hold dead servers, which
            // next() passes over. If a flush comes between the sweep and this copy, the loop
            // sweeps again.
            if (all.swept && !m_servers.empty()) return;
        }
        sweep(SweepDepth::fast, deadline);
    }
}

// A server may be silent about one name because it waits for a forwarder. The probe is a question
// that the server can answer by itself.
bool DnsServers::probe() {
    DnsSvrInfo& server = current();
    const std::vector<seconds> timeouts = timeoutsOf(DnsTransport::udp);
    // The spare share leaves time for one more step besides this probe and the live servers behind
    // it.
    const Deadline end = shareOfTime(1);
    const bool alive = IsDnsServerAlive(server.ip, timeouts.empty() ? seconds(1) : timeouts.front(),
                                        DnsTransport::udp, end);
    // A server that had less time than it is allowed is not known to be dead.
    if (!alive && end.hasPassed()) return false;
    m_anyAlive = m_anyAlive || alive;
    std::unique_lock held(list().mutex);
    // The exchange limits the warning to the moment when the server turns from alive to dead.
    const bool wasAlive = std::exchange(server.alive, alive);
    held.unlock();
    if (wasAlive && !alive)
        LOG(logger, WARN, "DNS server %s does not answer and is left out for a while",
            server.ip.c_str());
    return alive;
}

bool DnsServers::next() {
    // The server handed out last gave no reply, so it is checked whether it is dead or only silent
    // about this name. The exchange keeps it from being probed twice.
    if (!std::exchange(m_replied, true)) probe();
    const seconds rest = deadResweepInterval();
    while (m_next < m_servers.size()) {
        DnsSvrInfo& server = *m_servers[m_next++];
        std::unique_lock held(list().mutex);
        const bool isAlive = server.alive;
        // While DNS is down, only a sweep takes a server back in.
        const bool isDue = !isAlive && isDnsUp() && monotonicNow() - server.lastTried >= rest;
        // Only this look-up waits for the probe; those that come meanwhile skip the server.
        if (isDue) server.lastTried = monotonicNow();
        // probe() locks the same mutex, which is not recursive.
        held.unlock();
        if (isAlive || (isDue && probe())) {
            // Holds until recordResult() sees a reply or finish() ends the walk.
            m_replied = false;
            return true;
        }
        m_anySkipped = true;
    }
    return false;
}

Deadline DnsServers::shareOfTime(size_t spareShares) const {
    if (m_deadline.isNever()) return m_deadline;
    const std::lock_guard hold(list().mutex);
    const auto behind = std::count_if(m_servers.begin() + m_next, m_servers.end(),
                                      [](const ServerPtr& server) { return server->alive; });
    // With 5 seconds left and one live server behind, the current one gets 2.5 seconds, or about
    // 1.7 with one spare share. Time that it doesn't use goes to the later ones, since each share
    // is taken from what remains.
    return m_deadline.within(m_deadline.remaining() / (1 + behind + spareShares));
}

NSLooker DnsServers::makeLooker(DnsTransport transport) {
    // recordResult() measures from here, so each looker has to be recorded before the next one is
    // made.
    m_start = monotonicNow();
    return NSLooker(current().ip, timeoutsOf(transport), transport);
}

void DnsServers::finish() {
    // Keeps a later next() from probing the last server; the line below makes it return false.
    m_replied = true;
    m_next = m_servers.size();
}

void DnsServers::recordResult(const NSLooker& looker) {
    const int status = looker.status();
    const auto elapsed = monotonicNow() - m_start;
    bool favored = false;
    {
        ServerList& all = list();
        const std::lock_guard hold(all.mutex);
        current().record(looker.transport(), status, elapsed);
        // These outcomes prove that the server replied. Others leave `alive` as it is, and next()
        // then finds out with a probe.
        if (status >= 0 || status == NSLooker::TRUNCATED) {
            current().alive = true;
            m_replied = m_anyAlive = true;
        }
        // Only a full answer makes a server the favorite. If the list was replaced meanwhile and
        // lacks this server, setFavorite() changes nothing.
        if (status == NSLooker::NO_ERROR && all.favorite != looker.server())
            favored = setFavorite(all, looker.server());
    }
    if (favored) logFavorite(looker.server());
}

}  // namespace zorv
