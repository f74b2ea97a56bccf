// The way to a directory server beneath the LDAP library, over TCP or UDP. The library's own
// sockets wait without end for a peer that reads nothing or stops in mid-message, and one that is
// gone kills the program with SIGPIPE.
#pragma once

#include <ldap.h>

#include <array>
#include <cstdint>
#include <string>

#include "safe/deadline.h"
#include "safe/descriptor.h"

namespace zorv {

enum class Transport { tcp, udp };

// Comes before the first call of the LDAP library, which one thread alone must set up.
void initLdapLibrary();

class LdapSocket final {
public:
    // Connects to "host" or "host:port" (389). Throws LDAPException, or DNSUnavailableException
    // when nobody could tell the host's address.
    LdapSocket(const std::string& server, Transport transport, Deadline deadline);
    LdapSocket(const LdapSocket&) = delete;
    LdapSocket& operator=(const LdapSocket&) = delete;

    // A handle of the library that sends and receives here. The socket must outlive it.
    LDAP* createHandle();

    // What is sent from here on must be gone by then, or the connection is lost. Receiving never
    // waits; `ldap_result` does that.
    void setDeadline(Deadline deadline) { m_deadline = deadline; }

    Transport transport() const { return m_transport; }
    uint16_t port() const { return m_port; }

    // Whether the server has hung up, as servers do on idle connections. Doesn't wait.
    bool isClosedByServer() const;

    // What happened to the connection; empty as long as nothing did.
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

    // What was received and not yet taken. No datagram is larger.
    std::array<char, 65536> m_buffer;
    size_t m_begin = 0;
    size_t m_end = 0;
};

}  // namespace zorv
