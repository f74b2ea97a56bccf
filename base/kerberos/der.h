// A minimal reader and writer of DER (X.690), for SPNEGO and Kerberos tickets. Only tags of one
// byte are supported.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zorv::der {

inline constexpr uint8_t BIT_STRING = 0x03;
inline constexpr uint8_t OCTET_STRING = 0x04;
inline constexpr uint8_t OID = 0x06;
inline constexpr uint8_t ENUMERATED = 0x0A;
inline constexpr uint8_t GENERAL_STRING = 0x1B;
inline constexpr uint8_t SEQUENCE = 0x30;
// The tags [APPLICATION number] and [number].
constexpr uint8_t application(uint8_t number) { return 0x60 | number; }
constexpr uint8_t field(uint8_t number) { return 0xA0 | number; }

// Encodes one element: `tag`, the length of `content`, and `content`.
std::string element(uint8_t tag, std::string_view content);

// Reads one element after the other. Throws BaseException BAD_PACKET when a length is malformed or
// reaches past the bytes.
class Reader final {
public:
    explicit Reader(std::string_view bytes) : m_rest(bytes) {}

    // What has not been read yet.
    std::string_view rest() const { return m_rest; }
    bool atEnd() const { return m_rest.empty(); }

    // Reads the next element and returns its content if the element has `tag`. Otherwise returns
    // nothing and stays where it is.
    std::optional<std::string_view> take(uint8_t tag);
    // Like `take`, but throws BaseException BAD_PACKET with the text `failure` when the element is
    // missing. `enter` returns a reader of the element's content.
    std::string_view require(uint8_t tag, const char* failure);
    Reader enter(uint8_t tag, const char* failure) { return Reader(require(tag, failure)); }

private:
    size_t getLength();

    std::string_view m_rest;
};

[[noreturn]] void throwBadPacket(const std::string& text);

}  // namespace zorv::der
