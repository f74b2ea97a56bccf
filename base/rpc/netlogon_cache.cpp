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
    ServerList servers =
        getDCsForDomain(domain, ServiceType::smb, flags | GETDC_FLAGS_WRITABLE, deadline);
    if (servers.empty())
        throwRpcError("No suitable SMB servers found.", winerror::NO_LOGON_SERVERS);
    return servers;
}

NetLogonLease leaseThisOrAnother(const ChannelPtr& wanted, Deadline deadline) {
    try {
        return {wanted, wanted->gate.enter(deadline.within(PATIENCE))};
    } catch (const TimeoutException&) {
        if (deadline.hasPassed()) throw;
        LOG(logger, DEBUG, "The NetLogon channel to %s is busy", wanted->controller.c_str());
    }
    for (const ServerEntry& server :
         findControllers(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE, deadline)) {
        const ChannelPtr other = table().channelTo(server.name);
        if (Gate::Pass pass = other->gate.tryEnter()) return {other, std::move(pass)};
    }
    return {wanted, wanted->gate.enter(deadline.within(LONGEST_WAIT))};
}

bool isKnownToBeDown(const std::string& controller) {
    const DCInfoPtr known = getDCInfo(controller, Sniff::never);
    return known && !known->up;
}

NetLogonLease chooseChannel(Deadline deadline) {
    if (const ChannelPtr kept = table().kept().channel;
        kept && !isKnownToBeDown(kept->controller)) {
        NetLogonLease lease = leaseThisOrAnother(kept, deadline);
        if (lease.isOpen() || lease.controller() != kept->controller) return lease;
        // The channel has expired, or has failed for the previous caller.
        lease.discard();
    }
    const std::string best = findControllers(GETDC_FLAGS_DONT_READ_CACHE, deadline).front().name;
    return leaseThisOrAnother(table().channelTo(best), deadline);
}

// What is wrong with this host's keys or tickets says nothing about the controller.
bool isControllersFault(const ZORVException& error) {
    return !dynamic_cast<const KELException*>(&error) &&
           !dynamic_cast<const GSSCredException*>(&error);
}

NetLogonLease getOpenChannel(Deadline deadline) {
    uint32_t status = ntstatus::UNEXPECTED_NETWORK_ERROR;
    for (int attempt = 0; attempt < SETUP_ATTEMPTS && !deadline.hasPassed(); ++attempt) {
        std::string controller;
        try {
            NetLogonLease lease = chooseChannel(deadline);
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

void NetLogonLease::open(Deadline deadline) {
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
    if (table().kept().channel == m_channel) return;
    const NetLogonChannelInfo info{session->params().localHostName, controller(),
                                   netLogon().toString()};
    closeUnlessKept(table().keep({m_channel, info}));
}

void NetLogonLease::confirm() {
    if (m_isFresh || monotonicNow() - m_channel->confirmed < CONFIRMATION_LIFETIME) return;
    netLogon().confirmChannel();
    m_channel->confirmed = monotonicNow();
}

NetLogonLease GetCachedNetLogon(Deadline deadline) {
    try {
        return getOpenChannel(deadline);
    } catch (const ZORVException&) {
        scheduleRetry();
        throw;
    }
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
