// A growing byte buffer for building and parsing binary messages: DNS, SMB, NTLM, NDR and security
// descriptors. Each read or write happens at the cursor and advances it.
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

    // An empty buffer for writing, little-endian and without alignment.
    NetBuf() = default;
    // A buffer for reading: a copy of `bytes`, with the cursor at the start.
    explicit NetBuf(std::string_view bytes, ByteOrder order = ByteOrder::little);

    // Moves the content and settings of `other` into this buffer, and leaves `other` empty.
    void take(NetBuf& other);
    // Empties the buffer and drops the link. Byte order and alignment stay.
    void reset();

    // All the data, wherever the cursor is. The view is valid until the next write.
    std::string_view data() const { return m_bytes; }
    size_t length() const { return m_bytes.size(); }
    size_t capacity() const { return m_capacity; }
    size_t cursor() const { return m_cursor; }

    // `setByteOrder`, `setAlignment` and `setCursor` return the previous value.
    ByteOrder setByteOrder(ByteOrder order);
    // After each item that is read or written, the cursor advances to the next multiple of
    // `alignment`, which must be a power of two.
    size_t setAlignment(size_t alignment);
    // The offset may lie beyond the data, up to the capacity; a write there fills the gap with
    // zeros. A larger offset throws NetBufException.
    size_t setCursor(size_t offset);
    // Truncates the data or extends it with zeros. A cursor beyond the new end moves to the end.
    // Returns the previous cursor.
    size_t setLength(size_t length);

    // Reading at the cursor. A read past the end of the data throws NetBufException with the code
    // 3, and leaves the cursor where it was.
    uint8_t getUint8();
    uint16_t getUint16();
    uint32_t getUint32();
    // Reads two 32-bit values; the low half comes first in both byte orders.
    uint64_t getUint64();
    // The next `count` bytes. The view is valid until the next write.
    std::string_view getBytes(size_t count);
    std::string getByteString(size_t count) { return std::string(getBytes(count)); }
    // Reads a zero-terminated text and its terminator. Throws when the terminator is missing.
    std::string getString();
    // These two advance the cursor by exactly the size of the value, ignoring the alignment.
    Guid getGUID();
    SID getSID();

    // Reading at an offset. The cursor doesn't move.
    uint8_t getUint8At(size_t offset) const;
    uint16_t getUint16At(size_t offset) const;
    uint32_t getUint32At(size_t offset) const;
    uint64_t getUint64At(size_t offset) const;
    uint32_t getLastUint32() const;

    // Writing at the cursor. Each function returns the offset at which its item begins.
    size_t putUint8(uint8_t value);
    size_t putUint16(uint16_t value);
    size_t putUint32(uint32_t value);
    size_t putUint64(uint64_t value);
    // Writes nothing for an empty `bytes`, not even alignment padding.
    size_t putBytes(std::string_view bytes);
    size_t putString(std::string_view text, bool withTerminator);
    size_t fill(uint8_t byte, size_t count);
    size_t putGUID(const Guid& guid) { return putBytes(guid.bytes()); }
    // Throws BadDataException for the empty SID.
    size_t putSID(const SID& sid);
    // Pads with zeros up to the next multiple of `boundary`, a power of two.
    void align(size_t boundary);

    // Writing at an offset. The cursor doesn't move.
    void putUint8At(uint8_t value, size_t offset);
    void putUint16At(uint16_t value, size_t offset);
    void putUint32At(uint32_t value, size_t offset);
    void putUint64At(uint64_t value, size_t offset);
    void putBytesAt(std::string_view bytes, size_t offset);

    // Chains `next` behind this buffer, so that both are sent as one message. A buffer passed by
    // reference must outlive the link. Throws NetBufException with the code 2 when a buffer is
    // linked already.
    void link(NetBuf& next);
    void link(std::shared_ptr<NetBuf> next);
    std::shared_ptr<NetBuf> unlink();

    // The length of the whole chain; the length and the bytes of the chain from the cursor on.
    size_t chainLength() const;
    size_t remainingLength() const;
    std::string getRemainingBuf() const;
    // A copy of the whole chain in one buffer, with the cursor at the start.
    NetBuf flatten() const;

    void dump(Logger::LogLevel level) const;

    // The encodings of texts in protocols. Arguments and results are UTF-8; "Unicode" means UTF-16
    // in the buffer's byte order. Malformed text throws BadDataException, and so does a text that
    // is too long for the protocol's length field.

    // Writes a name as the labels of a DNS message, without compression.
    void putDNSName(std::string_view name);

    std::string getUnicode(size_t units);
    // Reads a zero-terminated UTF-16 text and its terminator. Throws when the terminator is
    // missing.
    std::string getUnicodeString();
    size_t putUnicode(std::string_view text, bool withTerminator);
    // Writes the 16-bit `number`, the text's size in bytes (16 bits), and the text as UTF-16.
    // Returns the offset of the text.
    size_t putCountedUnicode(uint16_t number, std::string_view text);

    // Read an NTLM security buffer. Its descriptor stands at the cursor and gives the payload's
    // offset from `base`, the start of the message.
    std::string getSecBufferBytes(size_t base);
    std::string getSecBufferUnicode(size_t base);
    // Write the descriptor of an NTLM security buffer. `payload` is the offset at which the text
    // will stand, and is advanced past the text (by an even number of bytes). The caller writes the
    // texts later, in the same order.
    size_t putSecBufferHeader(size_t& payload, std::string_view text, bool withTerminator);
    size_t putSecBufferUnicodeHeader(size_t& payload, std::string_view text, bool withTerminator);

    // NDR, the encoding of DCE/RPC. A counted string has a header among the fixed fields
    // (`putNdrUnicodeHeader`) and a body behind them (`putNdrString`). An empty text has a null
    // pointer in its header, and no body.
    enum class NdrText : int { bytes = 1, unicode = 2 };
    size_t putNdrUnicodeHeader(std::string_view text, NdrText form = NdrText::unicode);
    size_t putNdrString(std::string_view text, NdrText form = NdrText::unicode);
    // Write a conformant varying array, even an empty one. The caller adds any padding.
    size_t putNdrByteArray(std::string_view bytes);
    size_t putNdrUnicodeString(std::string_view text, bool withTerminator);

    // Reads a conformant varying array of UTF-16 units, and advances the cursor to a multiple of 4.
    std::string getNdrUnicodeArray();
    // Read an NDR pointer at the cursor, and the value that it points to at `base` + `deferred`.
    // `deferred` is advanced past the value. A null pointer gives an empty value.
    SID getDeferredSID(size_t base, size_t& deferred);
    std::string getDeferredUnicodeString(size_t base, size_t& deferred);

private:
    static constexpr size_t CAPACITY_STEP = 4096;
    static constexpr uint32_t FIRST_REFERENT = 0x20000;

    size_t aligned(size_t offset) const { return (offset + m_alignment - 1) & ~(m_alignment - 1); }
    // Advances the cursor past an item of `size` bytes, and returns the item's offset.
    size_t pass(size_t size) { return std::exchange(m_cursor, aligned(m_cursor + size)); }

    void requireOffset(size_t offset) const;
    void requireCapacity(size_t offset, size_t size);
    // Both return the address of an item of `size` bytes: `itemAt` checks that the data contains
    // it, and `roomAt` grows the data to make room for it.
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
