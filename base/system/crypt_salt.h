// The salts of crypt-style password hashes.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// The hash function that a salt is meant for, as a Kerberos checksum type. MIT Kerberos has no type
// for unkeyed SHA-256, so that number is our own.
enum CryptHashType : int { CRYPT_MD5 = 7, CRYPT_SHA256 = -202, CRYPT_NONE = 511 };

// The hash type of a salt such as "$1$abcdefgh$"; CRYPT_NONE for a text that is no salt.
int cryptHashType(std::string_view salt);
// A new random salt for the hash type; empty for a type that has no salt format.
std::string makeCryptSalt(int type);
inline std::string makeMd5CryptSalt() { return makeCryptSalt(CRYPT_MD5); }
inline std::string makeSha256CryptSalt() { return makeCryptSalt(CRYPT_SHA256); }

}  // namespace zorv
