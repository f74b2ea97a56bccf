// IP addresses as the system's calls take them, and as text.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>
#include <span>
#include <string>

// An IPv4 or IPv6 address with its port, or none (family 0).
class SockAddr final {
public:
    SockAddr() = default;
    // Any other family gives an empty value.
    explicit SockAddr(const sockaddr& address);
    explicit SockAddr(const sockaddr_in& address) { m_address.v4 = address; }
    explicit SockAddr(const sockaddr_in6& address) { m_address.v6 = address; }
    explicit SockAddr(in_addr address);
    explicit SockAddr(const in6_addr& address);

    void clear() { *this = SockAddr(); }

    sa_family_t family() const { return m_address.any.sa_family; }
    // In network order.
    in_port_t port() const { return m_address.v4.sin_port; }
    void setPort(in_port_t port) { m_address.v4.sin_port = port; }

    // The address: 4 or 16 bytes, none when there is none.
    std::span<const uint8_t> bytes() const;
    size_t bitLength() const { return 8 * bytes().size(); }

    // Whether all of its bytes are zero.
    bool isAny() const;
    // The same family and address; the port doesn't count.
    bool equals(const SockAddr& other) const;

    // The numeric address, "0.0.0.0" when there is none.
    std::string toString() const;
    // The name that the address resolves to; empty when there is none.
    std::string hostName() const;

    // The address with all bits behind the first `prefix` ones set to 0.
    SockAddr maskTo(size_t prefix) const;
    bool sameNetwork(size_t prefix, const SockAddr& other) const;

private:
    // The family, and the port behind it, stand at the same place in all of them.
    union {
        sockaddr_in6 v6{};
        sockaddr_in v4;
        sockaddr any;
    } m_address;
};

namespace zorv {

// `address` in network order.
std::string ipv4ToText(in_addr_t address);

}  // namespace zorv
