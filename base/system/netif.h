// A client's connection to a peer: one IPv4 socket, with a time-out on every wait.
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

// Every failure throws BSDSocketsException with an errno value as its code: ETIME for a time-out,
// ECONNABORTED when the peer has closed. After a failed `send` or `recv` the socket stays open.
class BSDSockets final {
public:
    using Timeout = std::chrono::milliseconds;

    // Creates a closed socket. Its time-outs are `quorad.ldap.socket.timeout` for connecting,
    // `ldap.send.timeout` and `ldap.recv.timeout`.
    BSDSockets();
    BSDSockets(const BSDSockets&) = delete;
    BSDSockets& operator=(const BSDSockets&) = delete;
    ~BSDSockets() { disconnect(); }

    // Resolves `host`, and sets the peer's address to its first IPv4 address, with port 0.
    const NetAddr& resolveName(const std::string& host);
    NetAddr& getAddress() { return m_address; }
    void setAddress(const NetAddr& address) { m_address = address; }

    // Connects to `address`, which becomes the peer's address. `socketType` is SOCK_STREAM or
    // SOCK_DGRAM.
    void connect(const NetAddr& address, int socketType);
    void disconnect() noexcept;
    bool isClosed() const { return m_socket == -1; }
    // The descriptor; -1 when closed.
    int getSocket() const { return m_socket; }

    // Sends the message and all buffers that are linked behind it.
    void send(const NetBuf& message);
    void send(std::string_view bytes);
    // Receives up to 8192 bytes (over UDP, one datagram), appends them to `message`, and moves its
    // cursor to the start. Returns the number of bytes received.
    size_t recv(NetBuf& message);
    // Receives between 1 and `size` bytes, and returns their number.
    size_t recv(char* buffer, size_t size);
    // Receives exactly `size` bytes from a stream. The receive time-out starts anew with each
    // piece; `setDeadline` limits the whole.
    std::string recvExactly(size_t size);

    // Prepares a stream that carries files or secrets; call it before `connect`. The kernel then
    // chooses the socket's buffer sizes, TCP_NODELAY is set, and the trace log shows no content.
    void carryBulkData() { m_isBulk = true; }

    // Each time-out limits a single call of `connect`, `send` or `recv`.
    Timeout getSendTimeout() const { return m_sendTimeout; }
    Timeout getRecvTimeout() const { return m_recvTimeout; }
    void setConnectTimeout(Timeout timeout) { m_connectTimeout = timeout; }
    void setSendTimeout(Timeout timeout) { m_sendTimeout = timeout; }
    void setRecvTimeout(Timeout timeout) { m_recvTimeout = timeout; }
    // Sets a deadline for all later calls, which applies in addition to the time-outs.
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
