// AES with 128 bits, as SMB 3 and NETLOGON use it. These throw KCryptException.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace zorv {

// CCM: the encrypted text and behind it a tag of `tagSize` bytes, which vouches for `more` too.
std::string aes128CcmEncrypt(std::string_view clear, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more);
// Throws also when the tag is wrong.
std::string aes128CcmDecrypt(std::string_view sealed, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more);
// The same where the text stands, which is of no use after an exception.
void aes128CcmDecryptInPlace(std::span<char> text, std::string tag, std::string_view key,
                             std::string_view nonce, std::string_view more);

std::string aes128CmacSign(std::string_view bytes, std::string_view key);

enum class CipherDirection : int { decrypt = 0, encrypt = 1 };
// Cipher feedback with 8 bits, in place. The initialisation vector has 16 bytes.
void aesCfb8Crypt(std::span<char> bytes, std::string_view key, std::string_view iv,
                  CipherDirection direction);

}  // namespace zorv
