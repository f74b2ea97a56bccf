// The buffer through which binary messages are built and read: DNS, SMB, NTLM, NDR, security
// descriptors. Reads and writes happen at a cursor that they move on.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/foundation/sid.h"

namespace zorv {

class NetBuf final {
public:
    using ByteOrder = std::endian;

    // Empty, to be written; little-endian, without alignment.
    NetBuf() = default;
    // A copy of `bytes`, to be read from their start.
    explicit NetBuf(std::string_view bytes, ByteOrder order = ByteOrder::little);

    // Takes over what `other` holds and leaves it empty.
    void take(NetBuf& other);
    // Empties the buffer and drops the link. Byte order and alignment stay.
    void reset();

    // All bytes, whatever the cursor. Valid until the next write.
    std::string_view data() const { return m_bytes; }
    size_t length() const { return m_bytes.size(); }
    size_t capacity() const { return m_capacity; }
    size_t cursor() const { return m_cursor; }

    // These return what was set before.
    ByteOrder setByteOrder(ByteOrder order);
    // A power of two. After each item the cursor moves on to the next multiple of it.
    size_t setAlignment(size_t alignment);
    // Up to the capacity. Writing behind the data fills the gap with zeros.
    size_t setCursor(size_t offset);
    // Cuts the data, or adds zeros. A cursor beyond the new end is moved there.
    size_t setLength(size_t length);

    // Reads. Past the end of the data they throw NetBufException, rc 3, and move nothing.
    uint8_t getUint8();
    uint16_t getUint16();
    uint32_t getUint32();
    // Two 32-bit values, the low one first in either byte order.
    uint64_t getUint64();
    // Valid until the next write.
    std::string_view getBytes(size_t count);
    std::string getByteString(size_t count) { return std::string(getBytes(count)); }
    // The text up to the next zero byte, which must be there; the cursor passes it.
    std::string getString();
    // These two move the cursor by exactly their size, whatever the alignment.
    Guid getGUID();
    SID getSID();

    // Reads elsewhere; the cursor stays.
    uint8_t getUint8At(size_t offset) const;
    uint16_t getUint16At(size_t offset) const;
    uint32_t getUint32At(size_t offset) const;
    uint64_t getUint64At(size_t offset) const;
    uint32_t getLastUint32() const;

    // Writes. They return the offset at which the item begins.
    size_t putUint8(uint8_t value);
    size_t putUint16(uint16_t value);
    size_t putUint32(uint32_t value);
    size_t putUint64(uint64_t value);
    // No bytes write nothing, not even padding.
    size_t putBytes(std::string_view bytes);
    size_t putString(std::string_view text, bool withTerminator);
    size_t fill(uint8_t byte, size_t count);
    size_t putGUID(const Guid& guid) { return putBytes(guid.bytes()); }
    // Throws BadDataException for the empty SID.
    size_t putSID(const SID& sid);
    // Zeros up to the next multiple of `boundary`.
    void align(size_t boundary);

    // Writes elsewhere; the cursor stays.
    void putUint8At(uint8_t value, size_t offset);
    void putUint16At(uint16_t value, size_t offset);
    void putUint32At(uint32_t value, size_t offset);
    void putUint64At(uint64_t value, size_t offset);
    void putBytesAt(std::string_view bytes, size_t offset);

    // Chains a buffer behind this one, so that both go out as one message. `next` must outlive the
    // link. Throws NetBufException, rc 2, when there is a link already.
    void link(NetBuf& next);
    void link(std::shared_ptr<NetBuf> next);
    std::shared_ptr<NetBuf> unlink();

    // The bytes of the whole chain, and those from the cursor on.
    size_t chainLength() const;
    size_t remainingLength() const;
    std::string getRemainingBuf() const;
    // The whole chain in one buffer, its cursor at the start.
    NetBuf flatten() const;

    void dump(Logger::LogLevel level) const;

    // Protocol texts. They stand in the buffer as UTF-16 in its byte order, and are UTF-8 here.
    // Reading malformed text throws BadDataException, and so does writing malformed text, or one
    // that is longer than the protocol can say.

    // Labels without compression, as DNS messages carry names.
    void putDNSName(std::string_view name);

    std::string getUnicode(size_t units);
    // Up to the next zero unit, which must be there; the cursor passes it.
    std::string getUnicodeString();
    size_t putUnicode(std::string_view text, bool withTerminator);
    // A number, the text's size, and the text. Returns where the text begins.
    size_t putCountedUnicode(uint16_t number, std::string_view text);

    // NTLM has a descriptor among the fixed fields and the text itself elsewhere, at an offset from
    // the message's start, `base`.
    std::string getSecBufferBytes(size_t base);
    std::string getSecBufferUnicode(size_t base);
    // `payload` is where the text will stand, and moves on to where the next one will. The texts
    // are written later in the same order, the first kind from even offsets.
    size_t putSecBufferHeader(size_t& payload, std::string_view text, bool withTerminator);
    size_t putSecBufferUnicodeHeader(size_t& payload, std::string_view text, bool withTerminator);

    // NDR, the encoding of DCE/RPC. A counted string has a header among the fixed fields and its
    // body behind them; an empty text has a null pointer and no body.
    enum class NdrText : int { bytes = 1, unicode = 2 };
    size_t putNdrUnicodeHeader(std::string_view text, NdrText form = NdrText::unicode);
    size_t putNdrString(std::string_view text, NdrText form = NdrText::unicode);
    // The same arrays by themselves, also when they are empty. Padding is up to the caller.
    size_t putNdrByteArray(std::string_view bytes);
    size_t putNdrUnicodeString(std::string_view text, bool withTerminator);

    // The cursor moves on to a multiple of 4.
    std::string getNdrUnicodeArray();
    // These read a pointer at the cursor, and what it points to at `base` + `deferred`, which moves
    // behind it. A null pointer gives an empty value.
    SID getDeferredSID(size_t base, size_t& deferred);
    std::string getDeferredUnicodeString(size_t base, size_t& deferred);

private:
    static constexpr size_t CAPACITY_STEP = 4096;
    static constexpr uint32_t FIRST_REFERENT = 0x20000;

    size_t aligned(size_t offset) const { return (offset + m_alignment - 1) & ~(m_alignment - 1); }
    // Moves the cursor past an item and returns where that began.
    size_t pass(size_t size) { return std::exchange(m_cursor, aligned(m_cursor + size)); }

    void requireOffset(size_t offset) const;
    void requireCapacity(size_t offset, size_t size);
    // Both check that an item of that size can stand there.
    const char* itemAt(size_t offset, size_t size) const;
    char* roomAt(size_t offset, size_t size);

    std::string unicodeAt(size_t offset, size_t units) const;
    size_t putNdrArray(std::string_view bytes, NdrText form);
    std::string getNdrArray();
    template <class Read>
    auto readDeferred(size_t base, size_t& deferred, Read read) -> decltype(read());

    std::string m_bytes;
    size_t m_capacity = CAPACITY_STEP;
    size_t m_cursor = 0;
    size_t m_alignment = 1;
    ByteOrder m_order = ByteOrder::little;
    uint32_t m_nextReferent = FIRST_REFERENT;
    std::shared_ptr<NetBuf> m_next;
};

}  // namespace zorv
