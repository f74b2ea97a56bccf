#include "base/kerberos/error_status.h"

#include "base/foundation/bytes.h"

namespace zorv {

namespace {

constexpr uint8_t INTEGER = 0x02, OCTETS = 0x04, SEQUENCE = 0x30, FIELD = 0xa0;

// Takes the first element (DER) off `data` when it has that tag, and returns its content.
std::optional<std::string_view> take(std::string_view& data, uint8_t tag) {
    if (data.size() < 2 || static_cast<uint8_t>(data[0]) != tag) return std::nullopt;
    size_t length = static_cast<uint8_t>(data[1]);
    size_t header = 2;
    if (length == 0x81 && data.size() > 2) {
        length = static_cast<uint8_t>(data[2]);
        header = 3;
    } else if (length == 0x82 && data.size() > 3) {
        length = readUint16BE(data.data() + 2);
        header = 4;
    } else if (length >= 0x80) {
        return std::nullopt;
    }
    if (data.size() - header < length) return std::nullopt;
    const std::string_view content = data.substr(header, length);
    data.remove_prefix(header + length);
    return content;
}

std::optional<std::string_view> takeField(std::string_view& record, uint8_t number, uint8_t tag) {
    auto field = take(record, FIELD + number);
    return field ? take(*field, tag) : std::nullopt;
}

// A record has a type and a value: three little-endian numbers, the status, 0 and 1. Salts have the
// same type, but no such bytes.
std::optional<int32_t> statusIn(std::string_view record) {
    constexpr std::string_view EXTENDED_ERROR("\x03", 1);
    if (takeField(record, 1, INTEGER) != EXTENDED_ERROR) return std::nullopt;
    const auto value = takeField(record, 2, OCTETS);
    if (!value || value->size() != 12 || readUint32LE(value->data() + 4) != 0 ||
        readUint32LE(value->data() + 8) != 1)
        return std::nullopt;
    return static_cast<int32_t>(readUint32LE(value->data()));
}

}  // namespace

std::optional<int32_t> extendedErrorStatus(std::string_view data) {
    auto content = take(data, SEQUENCE);
    if (!content) return std::nullopt;
    // Windows sends the record alone, Samba in a list with the hints for the next request.
    if (const auto status = statusIn(*content)) return status;
    while (const auto record = take(*content, SEQUENCE))
        if (const auto status = statusIn(*record)) return status;
    return std::nullopt;
}

}  // namespace zorv
