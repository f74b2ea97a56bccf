// Password hashes of the Windows protocols, and the ciphers that these use with them.
#pragma once

#include <openssl/rc4.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// The key of the account; MD4 of the password in UTF-16. Throws BadDataException when that isn't
// UTF-8.
Shredder ntHash(const Shredder& password);
// Nothing for a password of more than 14 bytes, which has no such hash.
std::optional<Shredder> lmHash(std::string_view password);
// The key of NTLMv2. The message must name the domain in upper case, as the hash does.
Shredder ntlmV2Hash(std::string_view ntHash, std::string_view user, std::string_view domain);

// DES with the 56 bits of a 7-byte key; all data are multiples of 8 bytes. These throw
// KCryptException when a size is wrong.
Shredder DesEncrypt7(std::string_view key, std::string_view data);
// One pass with each half of the key.
Shredder DesEncrypt14(std::string_view key, std::string_view data);

// RC4. Each call goes on in the key stream; encryption and decryption are the same.
class Arc4 final {
public:
    explicit Arc4(std::string_view key) { setKey(key); }
    Arc4(const Arc4&) = delete;
    Arc4& operator=(const Arc4&) = delete;
    ~Arc4();

    // Starts a new key stream. Throws KCryptException when the key is empty.
    void setKey(std::string_view key);
    void crypt(std::span<char> bytes);

private:
    RC4_KEY m_state;
};

// A new password as controllers take it (SAMPR_ENCRYPTED_USER_PASSWORD in [MS-SAMR]). Throws
// BadDataException when it has more than 256 UTF-16 units.
std::string SamPwdBuffer(const Shredder& password, std::string_view key);
// A 16-byte hash encrypted with 14 bytes of another one, which proves that both are known.
std::string SamPwdVerifier(std::string_view key, std::string_view hash);

}  // namespace zorv
