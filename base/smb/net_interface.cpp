#include "base/smb/net_interface.h"

#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

constexpr std::chrono::minutes RETRY_DELAY{5};

}  // namespace

void NetIF::fsm(Event event, NetBuf* message) {
    using Action = int (NetIF::*)(NetBuf*);
    // A row for each event; the columns are Closed, Open and Failed.
    static constexpr Action ACTIONS[][3] = {
        {&NetIF::doNothing, &NetIF::doDisconnect, &NetIF::doFail},        // Disconnect
        {&NetIF::doConnect, &NetIF::doNothing, &NetIF::checkRetry},       // Connect
        {&NetIF::doNothing, &NetIF::doDisconnect, &NetIF::doDisconnect},  // Reset
        {&NetIF::doFail, &NetIF::doSend, &NetIF::doFail},                 // Send
        {&NetIF::doFail, &NetIF::doReceive, &NetIF::doFail},              // Receive
    };
    try {
        if (const int code = (this->*ACTIONS[event][m_state])(message))
            throw NetIFException(VS("NetIF::fsm() failure: event=%d state=%d", event, m_state),
                                 code);
    } catch (const ZORVException& e) {
        doDisconnect(nullptr);
        if (e.rc() != ECONNRESET) markFailed();
        throw;
    }
}

int NetIF::doDisconnect(NetBuf*) {
    m_socket.disconnect();
    m_state = Closed;
    return 0;
}

int NetIF::doConnect(NetBuf*) {
    m_socket.connect(m_socket.getAddress(), SOCK_STREAM);
    m_state = Open;
    return 0;
}

int NetIF::doSend(NetBuf* message) {
    m_socket.send(*message);
    return 0;
}

int NetIF::doReceive(NetBuf* message) {
    m_socket.recv(*message);
    return 0;
}

int NetIF::checkRetry(NetBuf*) {
    return m_retryTime.hasPassed() ? doConnect(nullptr) : WAITING_TO_RETRY;
}

void NetIF::markFailed() {
    m_state = Failed;
    m_retryTime = Deadline::after(RETRY_DELAY);
}

}  // namespace zorv
