// Keeps this process's NETLOGON secure channel between calls.
//
// A computer has one channel with each controller, and a channel carries one call at a time. So
// each controller has a Gate, which a caller must pass to set the channel up and to use it. A
// caller that has waited at a gate for two seconds turns to another controller.
#pragma once

#include <memory>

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
    // Sets the session up unless it is open, and makes this channel the cached channel.
    void open(Deadline deadline);
    // Whether `open` has just set the session up.
    bool isFresh() const { return m_isFresh; }
    // Checks that a reused session still works. Throws when the controller has closed it, or when
    // another process of this host has set up a channel, which replaces this session's key.
    void confirm();

    NetLogon& netLogon() const;
    // Drops the channel from the cache. Call this after a failure.
    void discard();

private:
    std::shared_ptr<NetLogonChannel> m_channel;
    Gate::Pass m_pass;
    bool m_isFresh = false;
};

// Leases the cached channel, or else a new channel with a writable controller of the joined domain.
// Two controllers are tried. When no channel can be set up, throws RPCException and schedules
// `NetLogonRetryConnect` after `quorad.netlogon.retry.connect.timeout`, if that key is set.
NetLogonLease GetCachedNetLogon(Deadline deadline);

// Sets a channel up unless a channel is cached. Never throws.
void NetLogonRetryConnect();

}  // namespace zorv
