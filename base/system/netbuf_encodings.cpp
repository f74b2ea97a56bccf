// The texts of the protocols that are built with NetBuf.

#include <climits>

#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

// RFC 1035, section 2.3.4
constexpr size_t MAX_DNS_NAME = 253;
constexpr size_t MAX_DNS_LABEL = 63;

constexpr size_t UNIT = sizeof(char16_t);

void requireDNSLength(const char* kind, std::string_view text, size_t limit) {
    if (text.size() > limit)
        throw BadDataException(
            VS("the length(%zu) of %s '%.*s' exceeds the DNS %s size limit", text.size(), kind,
               static_cast<int>(text.size()), text.data(), kind),
            0);
}

uint16_t lengthField(size_t size) {
    if (size > USHRT_MAX)
        throw BadDataException(VS("A text of %zu bytes is too long for the message", size));
    return static_cast<uint16_t>(size);
}

size_t unicodeSize(std::string_view text) { return utf8ToUtf16Buffer(text).size(); }

constexpr size_t roundUp(size_t offset, size_t boundary) {
    return (offset + boundary - 1) / boundary * boundary;
}

}  // namespace

void NetBuf::putDNSName(std::string_view name) {
    requireDNSLength("name", name, MAX_DNS_NAME);
    std::string labels;
    for (const std::string& label : tokenize(name, ".")) {
        requireDNSLength("label", label, MAX_DNS_LABEL);
        labels += static_cast<char>(label.size());
        labels += label;
    }
    labels += '\0';
    putBytes(labels);
}

std::string NetBuf::unicodeAt(size_t offset, size_t units) const {
    return utf16BufferToUtf8({itemAt(offset, UNIT * units), UNIT * units}, m_order);
}

std::string NetBuf::getUnicode(size_t units) {
    std::string text = unicodeAt(m_cursor, units);
    pass(UNIT * units);
    return text;
}

std::string NetBuf::getUnicodeString() {
    size_t end = m_cursor;
    while (getUint16At(end) != 0) end += UNIT;
    std::string text = unicodeAt(m_cursor, (end - m_cursor) / UNIT);
    pass(end + UNIT - m_cursor);
    return text;
}

size_t NetBuf::putUnicode(std::string_view text, bool withTerminator) {
    return putBytes(utf8ToUtf16Buffer(text, m_order) +
                    std::string(withTerminator ? UNIT : 0, '\0'));
}

size_t NetBuf::putCountedUnicode(uint16_t number, std::string_view text) {
    const uint16_t size = lengthField(unicodeSize(text));
    putUint16(number);
    putUint16(size);
    return putUnicode(text, false);
}

std::string NetBuf::getSecBufferBytes(size_t base) {
    const size_t size = getUint16();
    getUint16();  // the room there, which is never more
    const size_t offset = getUint32();
    return size == 0 ? std::string() : std::string(itemAt(base + offset, size), size);
}

std::string NetBuf::getSecBufferUnicode(size_t base) {
    return utf16BufferToUtf8(getSecBufferBytes(base), m_order);
}

size_t NetBuf::putSecBufferHeader(size_t& payload, std::string_view text, bool withTerminator) {
    const uint16_t size = lengthField(text.size() + withTerminator);
    const size_t start = putUint16(size);
    putUint16(size);
    putUint32(size == 0 ? 0 : static_cast<uint32_t>(payload));
    payload += roundUp(size, UNIT);
    return start;
}

size_t NetBuf::putSecBufferUnicodeHeader(size_t& payload, std::string_view text,
                                         bool withTerminator) {
    const uint16_t size = lengthField(unicodeSize(text) + UNIT * withTerminator);
    const size_t start = putUint16(size);
    putUint16(size);
    putUint32(static_cast<uint32_t>(payload));
    payload += size;
    return start;
}

size_t NetBuf::putNdrUnicodeHeader(std::string_view text, NdrText form) {
    const uint16_t size = lengthField(form == NdrText::unicode ? unicodeSize(text) : text.size());
    const size_t start = putUint16(size);
    putUint16(size);
    putUint32(size == 0 ? 0 : m_nextReferent);
    if (size != 0) m_nextReferent += 4;
    return start;
}

size_t NetBuf::putNdrString(std::string_view text, NdrText form) {
    if (text.empty()) return m_cursor;
    return form == NdrText::unicode ? putNdrUnicodeString(text, false) : putNdrByteArray(text);
}

size_t NetBuf::putNdrByteArray(std::string_view bytes) {
    return putNdrArray(bytes, NdrText::bytes);
}

size_t NetBuf::putNdrUnicodeString(std::string_view text, bool withTerminator) {
    return putNdrArray(
        utf8ToUtf16Buffer(text, m_order) + std::string(withTerminator ? UNIT : 0, '\0'),
        NdrText::unicode);
}

// Writes the maximum count, the offset and the actual count, and then the items.
size_t NetBuf::putNdrArray(std::string_view bytes, NdrText form) {
    const auto count = static_cast<uint32_t>(bytes.size() / static_cast<size_t>(form));
    const size_t start = putUint32(count);
    putUint32(0);
    putUint32(count);
    putBytes(bytes);
    return start;
}

std::string NetBuf::getNdrArray() {
    constexpr size_t COUNTS = 3 * sizeof(uint32_t);
    const size_t count = getUint32At(m_cursor + 2 * sizeof(uint32_t));
    std::string text = unicodeAt(m_cursor + COUNTS, count);
    pass(COUNTS + UNIT * count);
    return text;
}

std::string NetBuf::getNdrUnicodeArray() {
    std::string text = getNdrArray();
    m_cursor = roundUp(m_cursor, 4);
    return text;
}

template <class Read>
auto NetBuf::readDeferred(size_t base, size_t& deferred, Read read) -> decltype(read()) {
    if (getUint32() == 0) return {};
    struct Visit {
        size_t& cursor;
        const size_t before;
        ~Visit() { cursor = before; }
    } const visit{m_cursor, m_cursor};
    m_cursor = base + roundUp(deferred, 4);
    auto value = read();
    deferred = m_cursor - base;
    return value;
}

SID NetBuf::getDeferredSID(size_t base, size_t& deferred) {
    return readDeferred(base, deferred, [&] {
        getUint32();  // the number of sub-authorities, which the SID has again
        return getSID();
    });
}

std::string NetBuf::getDeferredUnicodeString(size_t base, size_t& deferred) {
    const std::string text = readDeferred(base, deferred, [&] { return getNdrArray(); });
    return text.substr(0, text.find('\0'));
}

}  // namespace zorv
