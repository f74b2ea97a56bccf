// The TCP or UDP socket beneath the LDAP library. The library's own sockets wait for ever for a
// peer that reads nothing or stops in mid-message, and raise SIGPIPE when the peer is gone.
#pragma once

#include <ldap.h>

#include <array>
#include <cstdint>
#include <string>

#include "safe/deadline.h"
#include "safe/descriptor.h"

namespace zorv {

enum class Transport { tcp, udp };

// Initializes the LDAP library, which only one thread may do. Call it before any other use of the
// library.
void initLdapLibrary();

class LdapSocket final {
public:
    // Connects to "host" or "host:port"; the default port is 389. Throws LDAPException, or the
    // exception of the DNS look-up when that failed.
    LdapSocket(const std::string& server, Transport transport, Deadline deadline);
    LdapSocket(const LdapSocket&) = delete;
    LdapSocket& operator=(const LdapSocket&) = delete;

    // Creates a library handle that sends and receives through this socket, which must outlive it.
    LDAP* createHandle();

    // Sets the deadline for sending; when it passes, the connection is lost. Receiving never waits,
    // since `ldap_result` does the waiting.
    void setDeadline(Deadline deadline) { m_deadline = deadline; }

    Transport transport() const { return m_transport; }
    uint16_t port() const { return m_port; }

    // Whether the server has hung up, as servers do on idle connections. Doesn't wait.
    bool isClosedByServer() const;

    // Why the connection failed, as text; empty as long as it hasn't.
    std::string problem() const;
    bool timedOut() const { return m_error == ETIME; }

private:
    struct Layer;

    ber_slen_t receive(void* to, ber_len_t size);
    ber_slen_t transmit(const void* from, ber_len_t size);

    static constexpr int HUNG_UP = -1;

    const Transport m_transport;
    uint16_t m_port;
    Descriptor m_socket;
    Deadline m_deadline;
    // An errno value, or HUNG_UP.
    int m_error = 0;

    // Bytes that were received and not yet read by the library. The largest datagram fits in.
    std::array<char, 65536> m_buffer;
    size_t m_begin = 0;
    size_t m_end = 0;
};

}  // namespace zorv
