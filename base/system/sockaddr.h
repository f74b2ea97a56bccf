// IP addresses in the form that socket calls take, and their text.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>
#include <span>
#include <string>

// An IPv4 or IPv6 address with its port. An empty SockAddr has the family 0.
class SockAddr final {
public:
    SockAddr() = default;
    // A family other than AF_INET and AF_INET6 gives an empty address.
    explicit SockAddr(const sockaddr& address);
    explicit SockAddr(const sockaddr_in& address) { m_address.v4 = address; }
    explicit SockAddr(const sockaddr_in6& address) { m_address.v6 = address; }
    explicit SockAddr(in_addr address);
    explicit SockAddr(const in6_addr& address);

    void clear() { *this = SockAddr(); }

    sa_family_t family() const { return m_address.any.sa_family; }
    // The port, in network byte order.
    in_port_t port() const { return m_address.v4.sin_port; }
    void setPort(in_port_t port) { m_address.v4.sin_port = port; }

    // The 4 or 16 bytes of the address; no bytes for an empty address.
    std::span<const uint8_t> bytes() const;
    size_t bitLength() const { return 8 * bytes().size(); }

    // Whether the address is 0.0.0.0, :: or empty.
    bool isAny() const;
    // Whether family and address are equal. The ports are not compared.
    bool equals(const SockAddr& other) const;

    // The address as numeric text; "0.0.0.0" for an empty address.
    std::string toString() const;
    // The host name from a reverse look-up; empty when the look-up fails.
    std::string hostName() const;

    // The network address: the first `prefix` bits of this address, followed by zeros.
    SockAddr maskTo(size_t prefix) const;
    bool sameNetwork(size_t prefix, const SockAddr& other) const;

private:
    // The family and the port have the same offsets in all members.
    union {
        sockaddr_in6 v6{};
        sockaddr_in v4;
        sockaddr any;
    } m_address;
};

namespace zorv {

// The dotted text of an IPv4 address, which is given in network byte order.
std::string ipv4ToText(in_addr_t address);

}  // namespace zorv
