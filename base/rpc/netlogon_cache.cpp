#include "base/rpc/netlogon_cache.h"

#include <map>
#include <mutex>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/host/health.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

struct NetLogonChannel {
    explicit NetLogonChannel(const std::string& name)
        : controller(name), gate("a NETLOGON call to " + name) {}

    const std::string controller;
    Gate gate;
    // The members below belong to the thread that is inside the gate.
    std::optional<OpenNetLogon> session;
    Clock::Monotonic opened;
    // When the controller last proved that it has the session key.
    Clock::Monotonic confirmed;
};

namespace {

using ChannelPtr = std::shared_ptr<NetLogonChannel>;

LogCategory logger("smb.rpc.rpcwrap");

constexpr int SETUP_ATTEMPTS = 2;
// How long a caller waits at a gate before it tries other controllers, and when none is free.
constexpr std::chrono::seconds PATIENCE{2};
constexpr std::chrono::seconds LONGEST_WAIT{60};
// Lets the calls of a burst share one confirmation.
constexpr std::chrono::milliseconds CONFIRMATION_LIFETIME{100};
// A confirmation has no effect, so it need not wait as long as a call for a reply that may be lost.
constexpr std::chrono::seconds CONFIRMATION_TIME{5};
// How long the channel stays in another site before this host's own site is tried again, and how
// long that may take.
constexpr std::chrono::minutes TIME_AWAY{10};
constexpr std::chrono::seconds RETURN_TIME{10};

class ChannelTable final {
public:
    ChannelPtr channelTo(const std::string& controller) {
        const std::lock_guard hold(m_mutex);
        ChannelPtr& channel = m_channels[controller];
        if (!channel) channel = std::make_shared<NetLogonChannel>(controller);
        return channel;
    }

    struct Kept {
        ChannelPtr channel{};
        std::optional<NetLogonChannelInfo> info{};
    };
    Kept kept() const {
        const std::lock_guard hold(m_mutex);
        return m_kept;
    }
    // Returns the channel that was kept before.
    ChannelPtr keep(Kept next) {
        const std::lock_guard hold(m_mutex);
        return std::exchange(m_kept, std::move(next)).channel;
    }
    void forget(const ChannelPtr& channel) {
        const std::lock_guard hold(m_mutex);
        if (m_kept.channel == channel) m_kept = {};
    }

private:
    mutable std::mutex m_mutex;
    std::map<std::string, ChannelPtr> m_channels;
    Kept m_kept;
};

ChannelTable& table() {
    static auto* const instance = new ChannelTable;
    return *instance;
}

// A channel that is in use is left to its lease, which makes the same check when it ends.
void closeUnlessKept(const ChannelPtr& channel) {
    if (!channel) return;
    if (Gate::Pass pass = channel->gate.tryEnter()) NetLogonLease(channel, std::move(pass));
}

ServerList findControllers(GetDCFlags flags, Deadline deadline) {
    const std::string domain = joinedDomainName();
    if (domain.empty())
        throwRpcError("Missing domain while getting writable DC", winerror::INVALID_PARAMETER);
    return getDCsForDomain(domain, ServiceType::smb, flags | GETDC_FLAGS_WRITABLE, deadline);
}

std::string findBestController(GetDCFlags flags, Deadline deadline) {
    const ServerList servers = findControllers(flags | GETDC_FLAGS_DONT_READ_CACHE, deadline);
    if (servers.empty())
        throwRpcError("No suitable SMB servers found.", winerror::NO_LOGON_SERVERS);
    return servers.front().name;
}

// Returns the nearest controller other than `tried`, or `tried` when there is no other. It looks in
// all sites, since many have a single controller.
std::string findOtherController(const std::string& tried, Deadline deadline) {
    // Controllers that are distant or failed a moment ago are asked only when there is no other.
    for (const GetDCFlags thoroughness :
         {GETDC_FLAGS_NONE, GETDC_FLAGS_DONT_READ_CACHE | GETDC_FLAGS_DEEP_SWEEP})
        for (const ServerEntry& server :
             findControllers(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE | thoroughness, deadline))
            if (server.name != tried) return server.name;
    return tried;
}

bool isKnownToBeDown(const std::string& controller) {
    const DCInfoPtr known = getDCInfo(controller, Sniff::never);
    return known && !known->up;
}

// Returns the cached channel, or null when there is none or its controller is `tried` or down.
ChannelPtr usableCachedChannel(const std::string& tried) {
    const ChannelPtr kept = table().kept().channel;
    return kept && kept->controller != tried && !isKnownToBeDown(kept->controller) ? kept : nullptr;
}

// Leases the channel `wanted`. While that is busy, any free one will do, except the channel to the
// controller `tried`.
NetLogonLease leaseThisOrAnother(ChannelPtr wanted, const std::string& tried, Deadline deadline) {
    const Deadline end = deadline.within(LONGEST_WAIT);
    for (;;) {
        try {
            return {wanted, wanted->gate.enter(end.within(PATIENCE))};
        } catch (const TimeoutException&) {
            if (end.hasPassed()) throw;
            LOG(logger, DEBUG, "The NetLogon channel to %s is busy", wanted->controller.c_str());
        }
        for (const ServerEntry& server :
             findControllers(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE, end)) {
            if (server.name == tried) continue;
            const ChannelPtr other = table().channelTo(server.name);
            if (Gate::Pass pass = other->gate.tryEnter()) return {other, std::move(pass)};
        }
        // Another caller may have found a controller that answers.
        if (const ChannelPtr kept = usableCachedChannel(tried)) wanted = kept;
    }
}

// Leases a channel, though not to the controller `tried` if there is another one.
NetLogonLease chooseChannel(const std::string& tried, Deadline deadline) {
    while (const ChannelPtr kept = usableCachedChannel(tried)) {
        NetLogonLease lease = leaseThisOrAnother(kept, tried, deadline);
        if (lease.isOpen() || lease.controller() != kept->controller) return lease;
        // The channel has expired, or has failed for the previous caller.
        lease.discard();
    }
    const std::string best = tried.empty() ? findBestController(GETDC_FLAGS_NONE, deadline)
                                           : findOtherController(tried, deadline);
    return leaseThisOrAnother(table().channelTo(best), tried, deadline);
}

// What is wrong with this host's keys or tickets says nothing about the controller. It is not
// reported then, but another one may still take the ticket.
bool isControllersFault(const ZORVException& error) {
    return !dynamic_cast<const KELException*>(&error) &&
           !dynamic_cast<const GSSCredException*>(&error);
}

NetLogonLease getOpenChannel(Deadline deadline, std::string tried) {
    uint32_t status = ntstatus::UNEXPECTED_NETWORK_ERROR;
    for (int attempt = 0; attempt < SETUP_ATTEMPTS && !deadline.hasPassed(); ++attempt) {
        std::string controller;
        try {
            NetLogonLease lease = chooseChannel(tried, deadline);
            controller = lease.controller();
            lease.open(deadline);
            return lease;
        } catch (const ZORVException& e) {
            status = ExceptionToWinCode(e);
            LOG_DIAG(logger, "Netlogon secure channel failed: (dcName=%s) (ntStatus=0x%x)",
                     controller.c_str(), status);
            SetSubSystemHealth(HEALTH_SMB, e, "Netlogon Secure Channel Setup");
            if (status == ntstatus::NOT_SUPPORTED) break;
            if (!controller.empty() && isControllersFault(e)) reportFailure(controller);
            tried = controller;
        }
    }
    throwRpcError("Get Netlogon Secure Channel failed", status);
}

void scheduleRetry() {
    const std::chrono::seconds delay(
        Props().getTime(PN::QUORAD_NETLOGON_RETRY_CONNECT_TIMEOUT, 's', 0));
    const bool isWanted = delay.count() > 0;
    LOG(logger, DEBUG, "NetLogon Connect Failed. %s",
        isWanted ? "Will retry later" : "Will not retry");
    if (isWanted)
        postEvent("NetLogonRetryConnect", delay, NetLogonRetryConnect, true, false, "bg-MAIN");
}

bool isInOwnSite(const std::string& controller) {
    const DCInfoPtr known = getDCInfo(controller, Sniff::never);
    return known && known->has(DS_CLOSEST);
}

// Opens a channel that the calls can do without. Its failure doesn't count as one of the subsystem.
void openOptional(NetLogonLease& lease, NetLogonLease::Keep keep, Deadline deadline) {
    try {
        lease.open(deadline, keep);
    } catch (const ZORVException&) {
        ResetSubSystemHealth(HEALTH_SMB);
        throw;
    }
}

void returnToOwnSite();

void scheduleReturn() {
    postEvent("NetLogonReturn", TIME_AWAY, returnToOwnSite, true, false, "bg-MAIN");
}

// The calls go on over the cached channel until the new one is open.
void returnToOwnSite() {
    const ChannelPtr kept = table().kept().channel;
    if (!kept || isInOwnSite(kept->controller) || isShuttingDown()) return;
    const Deadline deadline = Deadline::after(RETURN_TIME);
    try {
        // The favorite is the controller that serves in the meantime.
        const std::string best = findBestController(GETDC_FLAGS_IGNORE_KSET, deadline);
        if (isInOwnSite(best)) {
            const ChannelPtr channel = table().channelTo(best);
            NetLogonLease lease(channel, channel->gate.enter(deadline));
            return openOptional(lease, NetLogonLease::Keep::yes, deadline);
        }
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "The NetLogon channel stays with %s: %s", kept->controller.c_str(),
            e.what());
    }
    scheduleReturn();
}

}  // namespace

NetLogonLease::~NetLogonLease() {
    if (!m_pass) return;
    if (!Props().getBool(PN::QUORAD_NETLOGON_CACHE_CONNECTION, true)) discard();
    if (m_channel->session && table().kept().channel != m_channel) {
        LOG(logger, TRACE, "Closing NetLogon connection...");
        m_channel->session.reset();
    }
}

const std::string& NetLogonLease::controller() const { return m_channel->controller; }
NetLogon& NetLogonLease::netLogon() const { return m_channel->session->netLogon(); }
void NetLogonLease::discard() { table().forget(m_channel); }

bool NetLogonLease::isOpen() const {
    if (!m_channel->session) return false;
    const std::chrono::seconds limit(
        strToUInt(Props().getProperty(PN::QUORAD_NETLOGON_CACHE_CONN_TIMEOUT)));
    return limit.count() == 0 || monotonicNow() - m_channel->opened <= limit;
}

void NetLogonLease::open(Deadline deadline, Keep keep) {
    std::optional<OpenNetLogon>& session = m_channel->session;
    m_isFresh = !isOpen();
    if (m_isFresh) {
        discard();
        LOG_DIAG(logger, "Creating a new cached NetLogon channel (dc=%s)", controller().c_str());
        session.emplace(RPCParams::initFromAgent(controller(), joinedDomainName()), deadline);
        m_channel->opened = m_channel->confirmed = monotonicNow();
        LOG_DIAG(logger, "Netlogon secure channel established (dcname=%s)", controller().c_str());
        reportSuccess(controller());
    }
    session->setDeadline(deadline);
    if (keep == Keep::no || table().kept().channel == m_channel) return;
    const NetLogonChannelInfo info{session->params().localHostName, controller(),
                                   netLogon().toString()};
    closeUnlessKept(table().keep({m_channel, info}));
    if (!isInOwnSite(controller())) scheduleReturn();
}

void NetLogonLease::confirm(Deadline deadline) {
    if (m_isFresh || monotonicNow() - m_channel->confirmed < CONFIRMATION_LIFETIME) return;
    m_channel->session->setDeadline(deadline.within(CONFIRMATION_TIME));
    netLogon().confirmChannel();
    m_channel->session->setDeadline(deadline);
    m_channel->confirmed = monotonicNow();
}

NetLogonLease GetCachedNetLogon(Deadline deadline, const std::string& refusing) {
    try {
        return getOpenChannel(deadline, refusing);
    } catch (const ZORVException&) {
        scheduleRetry();
        throw;
    }
}

std::optional<NetLogonLease> leaseOtherNetLogon(const std::string& controller, Deadline deadline) {
    const std::string other = findOtherController(controller, deadline);
    if (other == controller) return std::nullopt;
    const ChannelPtr channel = table().channelTo(other);
    NetLogonLease lease(channel, channel->gate.enter(deadline.within(PATIENCE)));
    openOptional(lease, NetLogonLease::Keep::no, deadline);
    return lease;
}

void NetLogonRetryConnect() {
    LOG(logger, DEBUG, "NetLogon Retry Connect...");
    if (GetNetLogonChannelInfo() || isShuttingDown()) return;
    try {
        GetCachedNetLogon(Deadline::never());
        LOG(logger, INFO, "NetLogon retry connect success");
    } catch (const ZORVException&) {
        // The next try is posted already.
    }
}

std::optional<NetLogonChannelInfo> GetNetLogonChannelInfo() { return table().kept().info; }

void ReleaseNetLogonConnection() { closeUnlessKept(table().keep({})); }

}  // namespace zorv
