// Keeps this process's NETLOGON secure channel between calls.
//
// A computer has one channel with each controller, and a channel carries one call at a time. So
// each controller has a Gate, which a caller must pass to set the channel up and to use it. A
// caller that has waited at a gate for two seconds turns to another controller. From another site
// the channel returns as soon as a controller of this host's site can be used again.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/foundation/gate.h"
#include "base/rpc/smb_session.h"

namespace zorv {

struct NetLogonChannel;

// The exclusive use of a channel. When the lease ends, the channel is closed unless it is the
// process's cached channel.
class NetLogonLease final {
public:
    NetLogonLease(std::shared_ptr<NetLogonChannel> channel, Gate::Pass pass)
        : m_channel(std::move(channel)), m_pass(std::move(pass)) {}
    NetLogonLease(NetLogonLease&&) = default;
    ~NetLogonLease();

    const std::string& controller() const;
    // Whether the channel has a session that is not older than the configuration allows.
    bool isOpen() const;
    // Sets the session up unless it is open. With Keep::yes the channel becomes the cached channel.
    enum class Keep : bool { no, yes };
    void open(Deadline deadline, Keep keep = Keep::yes);
    // Whether `open` has just set the session up.
    bool isFresh() const { return m_isFresh; }
    // Checks that a reused session still works. Throws when the controller has closed it, or when
    // another process of this host has set up a channel, which replaces this session's key.
    void confirm(Deadline deadline);

    NetLogon& netLogon() const;
    // Drops the channel from the cache. Call this after a failure.
    void discard();

private:
    std::shared_ptr<NetLogonChannel> m_channel;
    Gate::Pass m_pass;
    bool m_isFresh = false;
};

// Leases the cached channel, or else a new channel with a writable controller of the joined domain.
// Two controllers are tried, or the only one twice. When no channel can be set up, throws
// RPCException and schedules `NetLogonRetryConnect` after `quorad.netlogon.retry.connect.timeout`,
// if that key is set. The controller `refusing` is left out unless it is the only one.
NetLogonLease GetCachedNetLogon(Deadline deadline, const std::string& refusing = {});

// Leases a new channel for one call, with a controller other than `controller`. The cached channel
// stays. Returns nothing when there is no other controller, and throws when it can't be used.
std::optional<NetLogonLease> leaseOtherNetLogon(const std::string& controller, Deadline deadline);

// Sets a channel up unless a channel is cached. Never throws.
void NetLogonRetryConnect();

}  // namespace zorv
