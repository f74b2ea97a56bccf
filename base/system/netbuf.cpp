#include "base/system/netbuf.h"

#include <algorithm>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("util.io.netbuf");
LogCategory traceLogger("net.trace");

enum ResultCode : int { NO_MEMORY = 1, ALREADY_LINKED = 2, OUT_OF_BUFFER = 3 };

}  // namespace

NetBuf::NetBuf(std::string_view bytes, ByteOrder order) : m_order(order) { putBytesAt(bytes, 0); }

void NetBuf::take(NetBuf& other) { *this = std::exchange(other, NetBuf()); }

void NetBuf::reset() {
    m_bytes.clear();
    m_cursor = 0;
    m_nextReferent = FIRST_REFERENT;
    m_next.reset();
    LOG(traceLogger, TRACE, "%p NetBuf::reset size=%zu capacity=%zu",
        static_cast<const void*>(this), length(), capacity());
}

NetBuf::ByteOrder NetBuf::setByteOrder(ByteOrder order) { return std::exchange(m_order, order); }

size_t NetBuf::setAlignment(size_t alignment) { return std::exchange(m_alignment, alignment); }

size_t NetBuf::setCursor(size_t offset) {
    requireOffset(offset);
    return std::exchange(m_cursor, offset);
}

size_t NetBuf::setLength(size_t length) {
    requireCapacity(m_cursor, length);
    m_bytes.resize(length);
    return std::exchange(m_cursor, std::min(m_cursor, length));
}

void NetBuf::requireOffset(size_t offset) const {
    if (offset > m_capacity)
        throw NetBufException("NetBuf::setCursor -  attempt to access out of buffer capacity!!",
                              OUT_OF_BUFFER);
}

void NetBuf::requireCapacity(size_t offset, size_t size) {
    requireOffset(offset);
    if (size <= m_capacity - offset) return;
    const size_t grown = m_capacity + (size + CAPACITY_STEP - 1) / CAPACITY_STEP * CAPACITY_STEP;
    try {
        m_bytes.reserve(grown);
    } catch (const std::exception&) {
        throw NetBufException(
            VS("NetBuf::expandBuffer - Ran out of memory while expanding buffer to size %zu.",
               grown),
            NO_MEMORY);
    }
    m_capacity = grown;
}

const char* NetBuf::itemAt(size_t offset, size_t size) const {
    if (offset > length() || size > length() - offset) {
        dump(Logger::DEBUG);
        throw NetBufException("NetBuf::chkEOB -  Attempt toaccess past end of buffer!!",
                              OUT_OF_BUFFER);
    }
    return m_bytes.data() + offset;
}

char* NetBuf::roomAt(size_t offset, size_t size) {
    requireCapacity(offset, size);
    // A gap before the item and the padding behind it become zeros.
    if (const size_t end = aligned(offset + size); end > length()) m_bytes.resize(end);
    return m_bytes.data() + offset;
}

uint8_t NetBuf::getUint8() {
    const uint8_t value = getUint8At(m_cursor);
    pass(sizeof value);
    return value;
}

uint16_t NetBuf::getUint16() {
    const uint16_t value = getUint16At(m_cursor);
    pass(sizeof value);
    return value;
}

uint32_t NetBuf::getUint32() {
    const uint32_t value = getUint32At(m_cursor);
    pass(sizeof value);
    return value;
}

uint64_t NetBuf::getUint64() {
    const uint64_t value = getUint64At(m_cursor);
    pass(sizeof(uint32_t));
    pass(sizeof(uint32_t));
    return value;
}

std::string_view NetBuf::getBytes(size_t count) {
    const char* bytes = itemAt(m_cursor, count);
    pass(count);
    return {bytes, count};
}

std::string NetBuf::getString() {
    const size_t end = m_bytes.find('\0', m_cursor);
    if (end == std::string::npos)
        throw NetBufException("getString attempt to access out of buffer capacity", OUT_OF_BUFFER);
    const size_t size = end - m_cursor;
    return m_bytes.substr(pass(size + 1), size);
}

Guid NetBuf::getGUID() {
    const Guid guid = Guid::fromRawString({itemAt(m_cursor, Guid::SIZE), Guid::SIZE});
    m_cursor += Guid::SIZE;
    return guid;
}

SID NetBuf::getSID() {
    const auto sid = SID::fromBinary(data().substr(std::min(m_cursor, length())));
    if (!sid) throw NetBufException("NetBuf::getSID - SID cannot be extracted", OUT_OF_BUFFER);
    m_cursor += sid->binary().size();
    return *sid;
}

uint8_t NetBuf::getUint8At(size_t offset) const {
    return static_cast<uint8_t>(*itemAt(offset, sizeof(uint8_t)));
}

uint16_t NetBuf::getUint16At(size_t offset) const {
    const char* from = itemAt(offset, sizeof(uint16_t));
    return m_order == ByteOrder::little ? readUint16LE(from) : readUint16BE(from);
}

uint32_t NetBuf::getUint32At(size_t offset) const {
    const char* from = itemAt(offset, sizeof(uint32_t));
    return m_order == ByteOrder::little ? readUint32LE(from) : readUint32BE(from);
}

uint64_t NetBuf::getUint64At(size_t offset) const {
    const uint64_t low = getUint32At(offset);
    return low | uint64_t{getUint32At(aligned(offset + sizeof(uint32_t)))} << 32;
}

uint32_t NetBuf::getLastUint32() const {
    const size_t offset = length() - sizeof(uint32_t);
    const uint32_t value = getUint32At(offset);
    LOG(traceLogger, TRACE, "%p NetBuf::getLastUint32 curOffset=%zu lastOffset=%zu val=0x%x",
        static_cast<const void*>(this), m_cursor, offset, value);
    return value;
}

size_t NetBuf::putUint8(uint8_t value) {
    putUint8At(value, m_cursor);
    return pass(sizeof value);
}

size_t NetBuf::putUint16(uint16_t value) {
    putUint16At(value, m_cursor);
    return pass(sizeof value);
}

size_t NetBuf::putUint32(uint32_t value) {
    putUint32At(value, m_cursor);
    return pass(sizeof value);
}

size_t NetBuf::putUint64(uint64_t value) {
    const size_t start = putUint32(static_cast<uint32_t>(value));
    putUint32(static_cast<uint32_t>(value >> 32));
    return start;
}

size_t NetBuf::putBytes(std::string_view bytes) {
    if (bytes.empty()) return m_cursor;
    putBytesAt(bytes, m_cursor);
    return pass(bytes.size());
}

size_t NetBuf::putString(std::string_view text, bool withTerminator) {
    std::string bytes(text);
    if (withTerminator) bytes += '\0';
    return putBytes(bytes);
}

size_t NetBuf::putSID(const SID& sid) {
    if (sid.empty()) throw BadDataException("SID is Null", 0);
    return putBytes(sid.binary());
}

size_t NetBuf::fill(uint8_t byte, size_t count) {
    return putBytes(std::string(count, static_cast<char>(byte)));
}

void NetBuf::align(size_t boundary) {
    const size_t end = (m_cursor + boundary - 1) & ~(boundary - 1);
    requireCapacity(m_cursor, end - m_cursor);
    if (end > length()) m_bytes.resize(end);
    m_cursor = end;
}

void NetBuf::putUint8At(uint8_t value, size_t offset) {
    *roomAt(offset, sizeof value) = static_cast<char>(value);
}

void NetBuf::putUint16At(uint16_t value, size_t offset) {
    char* to = roomAt(offset, sizeof value);
    m_order == ByteOrder::little ? writeUint16LE(to, value) : writeUint16BE(to, value);
}

void NetBuf::putUint32At(uint32_t value, size_t offset) {
    char* to = roomAt(offset, sizeof value);
    m_order == ByteOrder::little ? writeUint32LE(to, value) : writeUint32BE(to, value);
}

void NetBuf::putUint64At(uint64_t value, size_t offset) {
    putUint32At(static_cast<uint32_t>(value), offset);
    putUint32At(static_cast<uint32_t>(value >> 32), aligned(offset + sizeof(uint32_t)));
}

void NetBuf::putBytesAt(std::string_view bytes, size_t offset) {
    if (!bytes.empty()) bytes.copy(roomAt(offset, bytes.size()), bytes.size());
}

void NetBuf::link(NetBuf& next) { link(std::shared_ptr<NetBuf>(std::shared_ptr<void>(), &next)); }

void NetBuf::link(std::shared_ptr<NetBuf> next) {
    if (m_next)
        throw NetBufException("NetBuf::link - already linked to another buffer!", ALREADY_LINKED);
    m_next = std::move(next);
}

std::shared_ptr<NetBuf> NetBuf::unlink() { return std::exchange(m_next, nullptr); }

size_t NetBuf::chainLength() const { return length() + (m_next ? m_next->chainLength() : 0); }

size_t NetBuf::remainingLength() const { return chainLength() - std::min(m_cursor, length()); }

std::string NetBuf::getRemainingBuf() const {
    std::string bytes(data().substr(std::min(m_cursor, length())));
    for (const NetBuf* next = m_next.get(); next; next = next->m_next.get()) bytes += next->data();
    return bytes;
}

NetBuf NetBuf::flatten() const {
    NetBuf whole(*this);
    whole.unlink();
    whole.m_cursor = whole.length();
    for (const NetBuf* next = m_next.get(); next; next = next->m_next.get())
        whole.putBytes(next->data());
    whole.m_cursor = 0;
    return whole;
}

void NetBuf::dump(Logger::LogLevel level) const {
    if (!logger.isLevelEnabled(level)) return;
    logger.logger().log(level, __FILE__, __LINE__, __func__,
                        "NetBuf::dump buffer %p size %zu cursor %p",
                        static_cast<const void*>(m_bytes.data()), length(),
                        static_cast<const void*>(m_bytes.data() + m_cursor));
    logger.logger().hexData(level, "NetBuf::dump ", m_bytes.data(), length());
}

}  // namespace zorv
