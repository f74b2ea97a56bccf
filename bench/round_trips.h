// Counts the round trips of a program: its LDAP searches, and its exchanges with a KDC. Only one
// source of the program includes this.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "bench/ldap_requests.h"

inline std::atomic<int> kerberosExchanges;
// The exchanges of this thread alone.
inline thread_local int ownKerberosExchanges;

inline int roundTrips() { return ldapRequests + kerberosExchanges; }
// What this thread itself has waited for.
inline int ownRoundTrips() { return ownLdapRequests + ownKerberosExchanges; }

// Takes the place of the C library's function, since the Kerberos library opens a socket for each
// exchange.
extern "C" [[gnu::visibility("default")]] int connect(int socket, const sockaddr* address,
                                                      socklen_t length) {
    constexpr in_port_t KDC_PORT = 88;
    if (address->sa_family == AF_INET &&
        reinterpret_cast<const sockaddr_in*>(address)->sin_port == htons(KDC_PORT)) {
        ++kerberosExchanges;
        ++ownKerberosExchanges;
    }
    return static_cast<int>(syscall(SYS_connect, socket, address, length));
}
