// Reads and writes little-endian (LE) and big-endian (BE) numbers at any address, aligned or not.
// Nothing here checks bounds: the caller must know that the bytes are there.
#pragma once

#include <cstdint>
#include <string_view>

namespace zorv {

inline uint16_t readUint16LE(const void* from) {
    const auto* p = static_cast<const uint8_t*>(from);
    return static_cast<uint16_t>(p[0] | p[1] << 8);
}

inline uint16_t readUint16BE(const void* from) {
    const auto* p = static_cast<const uint8_t*>(from);
    return static_cast<uint16_t>(p[0] << 8 | p[1]);
}

inline uint32_t readUint32LE(const void* from) {
    const auto* p = static_cast<const uint8_t*>(from);
    return p[0] | p[1] << 8 | p[2] << 16 | uint32_t{p[3]} << 24;
}

inline uint32_t readUint32BE(const void* from) {
    const auto* p = static_cast<const uint8_t*>(from);
    return uint32_t{p[0]} << 24 | p[1] << 16 | p[2] << 8 | p[3];
}

inline void writeUint16LE(void* to, uint16_t value) {
    auto* p = static_cast<uint8_t*>(to);
    p[0] = static_cast<uint8_t>(value);
    p[1] = static_cast<uint8_t>(value >> 8);
}

inline void writeUint16BE(void* to, uint16_t value) {
    auto* p = static_cast<uint8_t*>(to);
    p[0] = static_cast<uint8_t>(value >> 8);
    p[1] = static_cast<uint8_t>(value);
}

inline void writeUint32LE(void* to, uint32_t value) {
    writeUint16LE(to, static_cast<uint16_t>(value));
    writeUint16LE(static_cast<uint8_t*>(to) + 2, static_cast<uint16_t>(value >> 16));
}

inline void writeUint32BE(void* to, uint32_t value) {
    writeUint16BE(to, static_cast<uint16_t>(value >> 16));
    writeUint16BE(static_cast<uint8_t*>(to) + 2, static_cast<uint16_t>(value));
}

// Whether every byte is zero; true when there are no bytes.
inline bool isAllZero(std::string_view bytes) {
    return bytes.find_first_not_of('\0') == bytes.npos;
}

}  // namespace zorv
