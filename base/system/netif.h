// The network clients' connection to their peer: one IPv4 socket with a limit on every wait.
#pragma once

#include <sys/socket.h>

#include <chrono>
#include <cstddef>
#include <string>
#include <string_view>

#include "base/system/netaddr.h"
#include "base/system/netbuf.h"
#include "safe/deadline.h"

namespace zorv {

// Every failure is a BSDSocketsException with an errno value as rc: ETIME for a time-out,
// ECONNABORTED when the peer has closed. After a failed `send` or `recv` the socket stays open.
class BSDSockets final {
public:
    using Timeout = std::chrono::milliseconds;

    // Closed, with the time-outs of the configuration.
    BSDSockets();
    BSDSockets(const BSDSockets&) = delete;
    BSDSockets& operator=(const BSDSockets&) = delete;
    ~BSDSockets() { disconnect(); }

    // Looks the host up and makes its first IPv4 address, with port 0, the peer's.
    const NetAddr& resolveName(const std::string& host);
    NetAddr& getAddress() { return m_address; }
    void setAddress(const NetAddr& address) { m_address = address; }

    // `socketType` is SOCK_STREAM or SOCK_DGRAM. `address` becomes the peer's.
    void connect(const NetAddr& address, int socketType);
    void disconnect() noexcept;
    bool isClosed() const { return m_socket == -1; }
    // The descriptor; -1 when closed.
    int getSocket() const { return m_socket; }

    // The message with all that is linked behind it.
    void send(const NetBuf& message);
    void send(std::string_view bytes);
    // Appends what arrives next, 8192 bytes at most, and puts the message's cursor at its start.
    // Returns how many bytes came. Over UDP this is one datagram.
    size_t recv(NetBuf& message);
    // Returns as soon as there is something: 1 to `size` bytes.
    size_t recv(char* buffer, size_t size);
    // Waits for exactly that many bytes of a stream.
    std::string recvExactly(size_t size);

    // For a stream that carries files and secrets; call it before `connect`. The system then
    // chooses the size of the socket's buffers and sends at once, and the trace log shows no
    // content.
    void carryBulkData() { m_isBulk = true; }

    // Each holds for one call.
    Timeout getSendTimeout() const { return m_sendTimeout; }
    Timeout getRecvTimeout() const { return m_recvTimeout; }
    void setConnectTimeout(Timeout timeout) { m_connectTimeout = timeout; }
    void setSendTimeout(Timeout timeout) { m_sendTimeout = timeout; }
    void setRecvTimeout(Timeout timeout) { m_recvTimeout = timeout; }
    // The end of all calls that follow, whatever the time-outs still allow.
    void setDeadline(Deadline deadline) { m_deadline = deadline; }

private:
    NetAddr m_address;
    int m_socket = -1;
    bool m_isBulk = false;
    Timeout m_connectTimeout;
    Timeout m_sendTimeout;
    Timeout m_recvTimeout;
    Deadline m_deadline = Deadline::never();
};

}  // namespace zorv
