#include "base/tickets/pac_buffer.h"

#include <ostream>

#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

namespace zorv::PacParser {

LogCategory logger("base.pac");

void traceBytes(const char* caption, std::string_view bytes) {
    if (logger.isLevelEnabled(Logger::TRACE))
        logger.logger().hexData(Logger::TRACE, caption, bytes.data(), bytes.size());
}

Buffer::Buffer(std::string_view bytes, Alignment alignment)
    : m_bytes(bytes), m_alignment(alignment) {
    LOG(logger, TRACE, "buffer length %zu, starting at %p", bytes.size(),
        static_cast<const void*>(bytes.data()));
}

uint8_t Buffer::getByte() {
    if (rest().empty()) throw BadDataException("getByte PAC Buffer overrun", 0);
    return static_cast<uint8_t>(m_bytes[m_cursor++]);
}

std::string_view Buffer::getBytes(size_t count) {
    if (count > rest().size()) throw BadDataException("peekByte PAC Buffer overrun", 0);
    const std::string_view bytes = rest().substr(0, count);
    m_cursor += count;
    return bytes;
}

void Buffer::align(size_t size) {
    if (m_alignment == Alignment::ndr) getBytes((size - m_cursor % size) % size);
}

uint16_t Buffer::getUint16() {
    align(sizeof(uint16_t));
    const uint8_t low = getByte();
    return static_cast<uint16_t>(low | getByte() << 8);
}

uint32_t Buffer::getUint32() {
    align(sizeof(uint32_t));
    const uint16_t low = getUint16();
    return low | uint32_t{getUint16()} << 16;
}

uint64_t Buffer::getUint64() {
    const uint32_t low = getUint32();
    return low | uint64_t{getUint32()} << 32;
}

void Buffer::skipWords(size_t count) {
    while (count--) getUint32();
}

uint64_t Buffer::getBigEndian(uint64_t size) {
    if (size > sizeof(uint64_t)) throw BadDataException("PAC length too long", 0);
    uint64_t number = 0;
    while (size--) number = number << 8 | getByte();
    return number;
}

uint64_t Buffer::getBerLength() {
    constexpr uint8_t LONG_FORM = 0x80;
    const uint8_t first = getByte();
    return first & LONG_FORM ? getBigEndian(first - LONG_FORM) : first;
}

std::string Buffer::getUnicodeString(Buffer& deferred) {
    const uint16_t length = getUint16();
    getUint16();  // MaximumLength
    if (!getUint32()) return {};
    deferred.skipWords(3);  // MaximumCount, Offset, ActualCount
    std::string units(deferred.getBytes(length));
    if (length % 2) units += '\0';
    return utf16BufferToUtf8(units);
}

SID Buffer::getSid() {
    skipWords(1);  // The SID repeats this count of its sub-authorities.
    const auto sid = SID::fromBinary(rest());
    if (!sid) throw BadDataException("SID cannot be extracted", 0);
    getBytes(sid->binary().size());
    return *sid;
}

void Buffer::dump(std::ostream& out) const {
    constexpr size_t BYTES_PER_LINE = 40;
    if (m_bytes.empty()) out << "offset larger than length\n";
    for (size_t start = 0; start < m_bytes.size(); start += BYTES_PER_LINE)
        out << printableOrHex(m_bytes.substr(start, BYTES_PER_LINE)) << '\n';
}

}  // namespace zorv::PacParser
