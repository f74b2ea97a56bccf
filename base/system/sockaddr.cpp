#include "base/system/sockaddr.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>

SockAddr::SockAddr(const sockaddr& address) {
    if (address.sa_family == AF_INET)
        m_address.v4 = reinterpret_cast<const sockaddr_in&>(address);
    else if (address.sa_family == AF_INET6)
        m_address.v6 = reinterpret_cast<const sockaddr_in6&>(address);
}

SockAddr::SockAddr(in_addr address) {
    m_address.v4.sin_family = AF_INET;
    m_address.v4.sin_addr = address;
}

SockAddr::SockAddr(const in6_addr& address) {
    m_address.v6.sin6_family = AF_INET6;
    m_address.v6.sin6_addr = address;
}

std::span<const uint8_t> SockAddr::bytes() const {
    switch (family()) {
        case AF_INET:
            return {reinterpret_cast<const uint8_t*>(&m_address.v4.sin_addr), 4};
        case AF_INET6:
            return m_address.v6.sin6_addr.s6_addr;
        default:
            return {};
    }
}

bool SockAddr::isAny() const {
    return std::ranges::all_of(bytes(), [](uint8_t byte) { return byte == 0; });
}

bool SockAddr::equals(const SockAddr& other) const {
    return family() == other.family() && std::ranges::equal(bytes(), other.bytes());
}

std::string SockAddr::toString() const {
    char text[INET6_ADDRSTRLEN];
    return bytes().empty() ? "0.0.0.0" : inet_ntop(family(), bytes().data(), text, sizeof text);
}

std::string SockAddr::hostName() const {
    char name[NI_MAXHOST];
    return getnameinfo(&m_address.any, sizeof m_address, name, sizeof name, nullptr, 0,
                       NI_NAMEREQD) == 0
               ? name
               : "";
}

SockAddr SockAddr::maskTo(size_t prefix) const {
    SockAddr masked(*this);
    uint8_t* address = const_cast<uint8_t*>(masked.bytes().data());
    for (size_t bit = prefix; bit < bitLength(); ++bit) address[bit / 8] &= ~(0x80 >> bit % 8);
    return masked;
}

bool SockAddr::sameNetwork(size_t prefix, const SockAddr& other) const {
    return maskTo(prefix).equals(other.maskTo(prefix));
}

namespace zorv {

std::string ipv4ToText(in_addr_t address) { return SockAddr(in_addr{address}).toString(); }

}  // namespace zorv
