// A TCP stream to one peer, with a state machine that tracks whether it is closed, open or has
// failed. After a failure it refuses to connect again for five minutes.
#pragma once

#include "base/system/netif.h"
#include "safe/deadline.h"

namespace zorv {

class NetIF final {
public:
    enum State { Closed, Open, Failed };
    enum Event { Disconnect, Connect, Reset, Send, Receive };
    // The codes of NetIFException.
    static constexpr int NOT_WORKING = 1004;
    static constexpr int WAITING_TO_RETRY = 1005;

    NetIF() { m_socket.carryBulkData(); }

    // The socket, on which the caller sets the peer's address and the time-outs.
    BSDSockets& socket() { return m_socket; }
    State state() const { return m_state; }

    // Runs the event; `Send` and `Receive` need the message. Throws NetIFException for an event
    // that the state doesn't allow, and what the socket throws. Either leaves the interface
    // `Failed`, except that a reset by the peer leaves it `Closed`.
    void fsm(Event event, NetBuf* message = nullptr);

private:
    // The actions return 0 or a code of NetIFException.
    int doNothing(NetBuf*) { return 0; }
    int doDisconnect(NetBuf*);
    int doFail(NetBuf*) { return NOT_WORKING; }
    int doConnect(NetBuf*);
    int doSend(NetBuf* message);
    int doReceive(NetBuf* message);
    int checkRetry(NetBuf*);
    void markFailed();

    BSDSockets m_socket;
    State m_state = Closed;
    Deadline m_retryTime = Deadline::never();
};

}  // namespace zorv
