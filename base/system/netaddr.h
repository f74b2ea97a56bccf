// The address of a peer: IPv4 with a port. IPv6 can be named, but is not spoken yet.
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

    // IPv4, without an address.
    NetAddr() = default;

    // "10.1.2.3" or "10.1.2.3:389". Throws NetAddrException, rc 1, when it is no address, and
    // BadDataException for IPv6.
    void init(Type type, std::string_view text);
    // The address as messages carry it. Throws NetAddrException, rc 2, for a wrong size, and
    // BadDataException for IPv6.
    void init(Type type, const void* bytes, size_t size);
    void init(in_addr address, uint16_t port);

    Type getType() const { return m_type; }
    // How many bytes the address has; 0 when there is none.
    size_t getLength() const { return m_length; }
    // In host order.
    uint16_t getPort() const { return m_port; }
    void setPort(uint16_t port) { m_port = port; }

    // Address and port as the system's calls take them. Throws NetAddrException, rc 3, for IPv6.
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
