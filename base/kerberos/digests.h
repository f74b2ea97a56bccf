// Digests and message authentication codes, as bytes. Some serve as keys, so they wipe themselves.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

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

// Compares a received signature with the right one, in a time that doesn't tell where they differ.
bool isSameDigest(std::string_view a, std::string_view b);

// `salt`, and the digest of the password with it that the salt asks for.
std::string unixCrypt(std::string_view password, std::string_view salt);

}  // namespace zorv
