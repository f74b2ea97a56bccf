// The IPv4 address and the port of a peer. The type IPv6 exists, but such addresses are refused.
#pragma once

#include <netinet/in.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace zorv {

class NetAddr final {
public:
    enum Type : int { IPv4 = 0, IPv6 = 1 };

    // An empty address of the type IPv4.
    NetAddr() = default;

    // Parses "10.1.2.3" or "10.1.2.3:389". Throws NetAddrException with the code 1 for a malformed
    // address, and BadDataException for the type IPv6.
    void init(Type type, std::string_view text);
    // Takes the four bytes of an address in network order, with port 0. Throws NetAddrException
    // with the code 2 for any other size, and BadDataException for the type IPv6.
    void init(Type type, const void* bytes, size_t size);
    void init(in_addr address, uint16_t port);

    Type getType() const { return m_type; }
    // The size of the address in bytes; 0 when it is empty.
    size_t getLength() const { return m_length; }
    // The port, in host byte order.
    uint16_t getPort() const { return m_port; }
    void setPort(uint16_t port) { m_port = port; }

    // Address and port as socket calls take them. Throws NetAddrException with the code 3 for the
    // type IPv6.
    sockaddr_in getAddr() const;
    // The address without its port. Throws BadDataException for IPv6.
    std::string toString() const;

    // Compares the addresses, not the ports, as `memcmp` does.
    int compare(const NetAddr& other) const;

private:
    Type m_type = IPv4;
    in_addr m_address{};
    size_t m_length = 0;
    uint16_t m_port = 0;
};

}  // namespace zorv
