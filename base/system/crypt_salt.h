// The salts of crypt-style password hashes.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// The hash that a salt belongs to, as a Kerberos checksum type. The library knows no unkeyed
// SHA-256; the number is ours.
enum CryptHashType : int { CRYPT_MD5 = 7, CRYPT_SHA256 = -202, CRYPT_NONE = 511 };

// CRYPT_NONE for a text that is no salt.
int cryptHashType(std::string_view salt);
// A new salt; empty for a type without salts.
std::string makeCryptSalt(int type);
inline std::string makeMd5CryptSalt() { return makeCryptSalt(CRYPT_MD5); }
inline std::string makeSha256CryptSalt() { return makeCryptSalt(CRYPT_SHA256); }

}  // namespace zorv
