// Digests and message authentication codes. Results are raw bytes, not hex. Some serve as keys, so
// all are returned in a `Shredder`, which wipes itself.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// Pieces of input that are hashed as if they were concatenated.
using Parts = std::initializer_list<std::string_view>;

Shredder md4Digest(std::string_view bytes);
Shredder md5Digest(std::string_view bytes);
Shredder md5OfParts(Parts parts);
Shredder SHA1Hash(std::string_view bytes);
Shredder sha256Hash(std::string_view bytes);

Shredder hmacSHA1(std::string_view key, std::string_view bytes);
Shredder hmacSHA256(std::string_view key, std::string_view bytes);

class HMacMD5 final {
public:
    explicit HMacMD5(std::string_view key);

    Shredder digest(std::string_view bytes) const;

private:
    Shredder m_key;
};
Shredder hmacMD5OfParts(const HMacMD5& hmac, Parts parts);

// Compares two digests in constant time, for checking a received signature.
bool isSameDigest(std::string_view a, std::string_view b);

// Returns `salt` followed by the digest of password and salt: MD5 for a "$1$" salt, SHA-256 for a
// "$5$" salt, otherwise MD4. Despite the name, the result is not a crypt(3) hash.
std::string unixCrypt(std::string_view password, std::string_view salt);

}  // namespace zorv
