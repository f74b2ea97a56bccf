// MurmurHash2, a fast hash for the keys of tables. It is no defence against chosen input.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/foundation/bytes.h"

namespace zorv {

// The 32-bit hash of the bytes. It is the same on hosts of either byte order.
inline uint32_t murmurHash2(std::string_view bytes, uint32_t seed) {
    constexpr uint32_t FACTOR = 0x5bd1e995;
    uint32_t hash = seed ^ static_cast<uint32_t>(bytes.size());
    for (; bytes.size() >= sizeof hash; bytes.remove_prefix(sizeof hash)) {
        const uint32_t block = readUint32LE(bytes.data()) * FACTOR;
        hash = (hash * FACTOR) ^ ((block ^ (block >> 24)) * FACTOR);
    }
    for (size_t i = 0; i < bytes.size(); ++i)
        hash ^= uint32_t{static_cast<uint8_t>(bytes[i])} << (8 * i);
    if (!bytes.empty()) hash *= FACTOR;
    hash = (hash ^ (hash >> 13)) * FACTOR;
    return hash ^ (hash >> 15);
}

// The hash function for unordered containers whose keys are strings.
struct murhash {
    size_t operator()(std::string_view key) const { return murmurHash2(key, 0xdeadbeef); }
};

}  // namespace zorv
