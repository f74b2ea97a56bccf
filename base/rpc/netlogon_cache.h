// Keeps this process's NETLOGON secure channel between calls.
//
// A computer has one channel with each controller, and that carries one call at a time. So each
// controller has a gate, which a caller passes to set the channel up and to use it. A caller that
// has waited at a gate for two seconds turns to another controller.
#pragma once

#include <memory>

#include "base/foundation/gate.h"
#include "base/rpc/smb_session.h"

namespace zorv {

struct NetLogonChannel;

// The sole use of a channel. At its end the channel is closed, unless it is the one that is kept.
class NetLogonLease final {
public:
    NetLogonLease(std::shared_ptr<NetLogonChannel> channel, Gate::Pass pass)
        : m_channel(std::move(channel)), m_pass(std::move(pass)) {}
    NetLogonLease(NetLogonLease&&) = default;
    ~NetLogonLease();

    const std::string& controller() const;
    // False when there is no session yet, or one that is older than the configuration allows.
    bool isOpen() const;
    // Sets the session up unless it is open, and makes this the channel that is kept.
    void open(Deadline deadline);
    // Whether `open` has just set the session up.
    bool isFresh() const { return m_isFresh; }
    // Throws when an older session is of no use any more: the controller has closed it, or another
    // process of this host has set up a channel, which replaces the key of this one.
    void confirm();

    NetLogon& netLogon() const;
    // For a channel that has failed: it is not kept.
    void discard();

private:
    std::shared_ptr<NetLogonChannel> m_channel;
    Gate::Pass m_pass;
    bool m_isFresh = false;
};

// The channel that is kept, or else a new one with a writable controller of the joined domain; two
// are tried. Throws RPCException when there is none, and then has `NetLogonRetryConnect` called
// after `quorad.netlogon.retry.connect.timeout`, if that is set.
NetLogonLease GetCachedNetLogon(Deadline deadline);

// Sets a channel up unless one is kept. Never throws.
void NetLogonRetryConnect();

}  // namespace zorv
