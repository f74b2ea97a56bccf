// The AES-128 modes that SMB 3 and NETLOGON use. All functions throw KCryptException.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace zorv {

// Encrypts with AES-CCM. Returns the ciphertext followed by a tag of `tagSize` bytes. `more` is the
// associated data, which the tag covers but which is not encrypted.
std::string aes128CcmEncrypt(std::string_view clear, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more);
// Reverses `aes128CcmEncrypt`. Also throws when the tag is wrong.
std::string aes128CcmDecrypt(std::string_view sealed, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more);
// Decrypts `text` in place and checks `tag`. After an exception the content of `text` is undefined.
void aes128CcmDecryptInPlace(std::span<char> text, std::string tag, std::string_view key,
                             std::string_view nonce, std::string_view more);

// Returns the 16-byte AES-CMAC of `bytes` (RFC 4493).
std::string aes128CmacSign(std::string_view bytes, std::string_view key);

enum class CipherDirection : int { decrypt = 0, encrypt = 1 };
// Encrypts or decrypts `bytes` in place with AES-CFB8. The initialisation vector `iv` has 16 bytes.
void aesCfb8Crypt(std::span<char> bytes, std::string_view key, std::string_view iv,
                  CipherDirection direction);

}  // namespace zorv
