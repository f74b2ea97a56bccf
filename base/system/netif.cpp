/*
 * Opens a socket to a peer and moves bytes over it, with a limit on how long connecting, sending
 * and receiving may wait. The descriptor is non-blocking, so the waiting is left to
 * connectNonBlocking, writeWithTimeout and readWithTimeout, which get m_deadline narrowed by the
 * time-out for that kind of call. The NetBuf overloads hand their work to those for plain bytes,
 * which check for a closed socket, trace and transfer. Errors end in fail, which turns an errno
 * value into the exception.
 */
#include "base/system/netif.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <source_location>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/connectutil.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

LogCategory logger("smb.util.bsdsockets");
LogCategory traceLogger("net.trace");

// The size of the socket's kernel buffers, and of one read.
constexpr int BUFFER_SIZE = 8192;

[[noreturn]] void fail(const std::string& text, int error,
                       const std::source_location& where = std::source_location::current()) {
    // The code of an exception must not be 0, which errno can still hold when getaddrinfo fails,
    // since that reports most errors through its return value.
    if (error == 0) error = EIO;
    throw BSDSocketsException(text + ": " + safeStrerror(error), error, where);
}

}  // namespace

// The properties are read once, here. A later change to them doesn't reach this object; only the
// setters do.
BSDSockets::BSDSockets()
    : m_connectTimeout(
          Props().getTimeout(PN::QUORAD_LDAP_SOCKET_TIMEOUT, defaults::QUORAD_LDAP_SOCKET_TIMEOUT)),
      m_sendTimeout(Props().getTimeout(PN::LDAP_SEND_TIMEOUT, 30)),
      m_recvTimeout(Props().getTimeout(PN::LDAP_RECV_TIMEOUT, 30)) {}

const NetAddr& BSDSockets::resolveName(const std::string& host) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* list = nullptr;
    // Clears what an earlier call left, so that a failure here isn't explained by an unrelated
    // error.
    errno = 0;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &list) != 0)
        fail("BSDSockets::resolveName - failed to resolve hostname " + host, errno);
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> release(list, freeaddrinfo);
    m_address.init(reinterpret_cast<const sockaddr_in*>(list->ai_addr)->sin_addr, 0);
    return m_address;
}

void BSDSockets::connect(const NetAddr& address, int socketType) {
    if (!isClosed())
        fail(VS("BSDSOckets::connect - Socket Already open (fd=%d). Close it first", m_socket),
             EALREADY);
    // Replaced only after the check for an open socket, so a refused second call leaves the
    // address of the live connection as it was.
    m_address = address;
    if (address.getType() == NetAddr::IPv6)
        fail("BSDSockets::connect - Unsupported IPv6 Connection!!", EAFNOSUPPORT);

    m_socket = socket(AF_INET, socketType | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (isClosed()) fail("BSDSockets::connect - failed to create socket.", errno);
    // These options come before the handshake, because the receive buffer's size affects the
    // window scaling that TCP agrees on there.
    if (const int on = 1; m_isBulk)
        setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    else if (socketType == SOCK_STREAM)
        for (const int option : {SO_RCVBUF, SO_SNDBUF})
            setsockopt(m_socket, SOL_SOCKET, option, &BUFFER_SIZE, sizeof BUFFER_SIZE);

    const int error =
        connectNonBlocking(m_socket, address.getAddr(), m_deadline.within(m_connectTimeout));
    if (error != 0) {
        // Closing first lets the caller try connect again on the same object; the cause is kept in
        // error, so close can't overwrite it.
        disconnect();
        fail("BSDSockets::connect - connection to " + address.toString() + " failed.", error);
    }
    LOG(logger, DEBUG, "Connected to %s:  FD=%d", m_address.toString().c_str(), m_socket);
}

void BSDSockets::disconnect() noexcept {
    if (isClosed()) return;
    if (close(m_socket) != 0) {
        const int error = errno;
        LOG_ERRNO(logger, WARN, error, "Failed to close socket %d", m_socket);
    }
    // Forgotten even if close failed: Linux frees the number anyway, and closing it again could
    // hit a descriptor opened since.
    m_socket = -1;
}

void BSDSockets::send(const NetBuf& message) { send(message.flatten().data()); }

void BSDSockets::send(std::string_view bytes) {
    LOG(traceLogger, TRACE, "BSDSockets::send size=%zu", bytes.size());
    if (!m_isBulk && traceLogger.isLevelEnabled(Logger::TRACE))
        traceLogger.logger().hexData(Logger::TRACE, "BSDSockets::send", bytes.data(), bytes.size());
    if (isClosed()) fail("BSDSockets::send - The socket is not connected!!", ENOTCONN);

    // Taken once for the whole loop, so a peer that accepts a few bytes at a time can't prolong
    // the call.
    const Deadline deadline = m_deadline.within(m_sendTimeout);
    for (size_t sent = 0; sent < bytes.size();) {
        const ssize_t written = writeWithTimeout(m_socket, bytes.substr(sent), deadline);
        if (written <= 0)
            fail(
                VS("BSDSockets::send - Failed to send all buffer (ret=%zd) (No of bytes sent=%zu)!",
                   written, sent),
                errno);
        sent += static_cast<size_t>(written);
    }
}

size_t BSDSockets::recv(NetBuf& message) {
    char buffer[BUFFER_SIZE];
    const size_t received = recv(buffer, sizeof buffer);
    message.putBytesAt({buffer, received}, message.length());
    message.setCursor(0);
    return received;
}

size_t BSDSockets::recv(char* buffer, size_t size) {
    if (isClosed()) fail("BSDSockets::recv - The socket is not connected!!", ENOTCONN);
    const ssize_t received =
        readWithTimeout(m_socket, buffer, size, m_deadline.within(m_recvTimeout));
    if (received < 0)
        fail(VS("BSDSockets::recv - Failed to received data from the socket (ret=%zd)!!", received),
             errno);
    if (received == 0)
        fail("BSDSockets::recv - received 0 byte as connection is closed", ECONNABORTED);
    LOG(traceLogger, TRACE, "BSDSockets::recv size=%zd", received);
    if (!m_isBulk && traceLogger.isLevelEnabled(Logger::TRACE))
        traceLogger.logger().hexData(Logger::TRACE, "BSDSockets::recv", buffer,
                                     static_cast<size_t>(received));
    return static_cast<size_t>(received);
}

std::string BSDSockets::recvExactly(size_t size) {
    std::string bytes(size, '\0');
    // Each round asks only for the rest: for 10 bytes of which 4 have come, it reads up to 6 at
    // offset 4. If a round throws, the pieces already taken are lost, and the stream stands behind
    // them.
    for (size_t received = 0; received < size;)
        received += recv(bytes.data() + received, size - received);
    return bytes;
}

}  // namespace zorv
