/*
 * Holds an IPv4 address with a port, read from text or raw bytes; both ways end in the overload
 * that takes an `in_addr`. IPv6 is known as a type but refused.
 */
#include "base/system/netaddr.h"

#include <arpa/inet.h>

#include <cstdlib>
#include <cstring>

#include "base/foundation/exception.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

enum ResultCode : int { BAD_TEXT = 1, BAD_SIZE = 2, WRONG_TYPE = 3 };

}  // namespace

void NetAddr::init(Type type, std::string_view text) {
    *this = NetAddr();
    // Set before the refusal, so an object that refused IPv6 text keeps that type, and `getAddr`
    // and `toString` throw as well.
    m_type = type;
    if (type == IPv6)
        throw BadDataException("NetAddr::init - IPv6 Address type is not supported!! ");

    const size_t colon = text.find(':');
    if (colon != std::string_view::npos)
        m_port =
            static_cast<uint16_t>(strtol(std::string(text.substr(colon + 1)).c_str(), nullptr, 10));
    in_addr address;
    if (inet_aton(std::string(text.substr(0, colon)).c_str(), &address) == 0)
        throw NetAddrException("NetAddr::init - Invalid IP Address Format.", BAD_TEXT);
    // The port is handed over because the overload sets it again.
    init(address, m_port);
}

void NetAddr::init(Type type, const void* bytes, size_t size) {
    if (type == IPv6)
        throw BadDataException("NetAddr::init - IPv6 Address type is not supported!! ");
    in_addr address;
    if (!bytes || size != sizeof address)
        throw NetAddrException(
            "NetAddr::init -  Either given address or size is invalid parameter!!", BAD_SIZE);
    // The bytes are taken as they are, so they must already be in network order.
    memcpy(&address, bytes, size);
    init(address, 0);
}

void NetAddr::init(in_addr address, uint16_t port) {
    m_type = IPv4;
    m_address = address;
    m_length = sizeof address;
    m_port = port;
}

sockaddr_in NetAddr::getAddr() const {
    if (m_type != IPv4)
        throw NetAddrException("NetAddr::getAddr - Network address is not IPv4 address type.",
                               WRONG_TYPE);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // The port is kept in host order and converted here, while the address is already in network
    // order.
    address.sin_port = htons(m_port);
    address.sin_addr = m_address;
    return address;
}

std::string NetAddr::toString() const {
    if (m_type != IPv4)
        throw BadDataException("NetAddr::toString - IPv6 Address type is not supported!! ");
    return ipv4ToText(m_address.s_addr);
}

int NetAddr::compare(const NetAddr& other) const {
    return memcmp(&m_address, &other.m_address, m_length);
}

}  // namespace zorv
