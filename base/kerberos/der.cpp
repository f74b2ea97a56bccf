/*
 * Writes and reads DER elements, each a tag, a length and the content. The reader copies nothing:
 * it moves a view forward over the caller's bytes and returns parts of it, so those bytes must
 * outlive the results.
 */
#include "base/kerberos/der.h"

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"

namespace zorv::der {

namespace {

// This bit in the first byte of a length says that the other bits count the bytes that follow.
constexpr uint8_t LONG_FORM = 0x80;
constexpr size_t MAX_LENGTH_BYTES = 4;

std::string encodeLength(size_t length) {
    if (length < LONG_FORM) return std::string(1, static_cast<char>(length));
    std::string bytes;
    // Puts the highest byte first, without leading zeros. A length of 300 becomes 01 2C, and the
    // byte in front of it 82.
    for (; length != 0; length >>= 8) bytes.insert(bytes.begin(), static_cast<char>(length));
    return static_cast<char>(LONG_FORM | bytes.size()) + bytes;
}

}  // namespace

void throwBadPacket(const std::string& text) { throw BaseException(text, result::BAD_PACKET); }

std::string element(uint8_t tag, std::string_view content) {
    return (static_cast<char>(tag) + encodeLength(content.size())).append(content);
}

size_t Reader::getLength() {
    if (atEnd()) throwBadPacket("read beyond end of buffer (1).");
    const uint8_t first = m_rest.front();
    m_rest.remove_prefix(1);
    if (first < LONG_FORM) return first;

    const size_t count = first - LONG_FORM;
    // Four bytes fit into `size_t` even where it has 32 bits, so the shifts below lose nothing.
    if (count > MAX_LENGTH_BYTES) throwBadPacket("invalid length specified");
    if (count > m_rest.size()) throwBadPacket("read beyond end of buffer (2).");
    size_t length = 0;
    for (const uint8_t byte : m_rest.substr(0, count)) length = length << 8 | byte;
    m_rest.remove_prefix(count);
    return length;
}

std::optional<std::string_view> Reader::take(uint8_t tag) {
    // A different tag or the end of the bytes consumes nothing, so callers can probe for optional
    // elements. Once the tag matches, a bad length throws.
    if (!m_rest.starts_with(static_cast<char>(tag))) return std::nullopt;
    m_rest.remove_prefix(1);
    const size_t length = getLength();
    if (length > m_rest.size()) throwBadPacket("invalid length specified (2).");
    const std::string_view content = m_rest.substr(0, length);
    m_rest.remove_prefix(length);
    return content;
}

std::string_view Reader::require(uint8_t tag, const char* failure) {
    const auto content = take(tag);
    if (!content) throwBadPacket(failure);
    return *content;
}

}  // namespace zorv::der
