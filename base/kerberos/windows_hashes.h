// The password hashes of NTLM and SAMR, and the ciphers that those protocols use with them.
#pragma once

#include <openssl/rc4.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// Returns the NT hash, which is the MD4 digest of the password in UTF-16. Throws BadDataException
// when the password is not valid UTF-8.
Shredder ntHash(const Shredder& password);
// Returns the LM hash, or nothing for a password of more than 14 bytes, which has no LM hash.
std::optional<Shredder> lmHash(std::string_view password);
// Returns the NTLMv2 response key (NTOWFv2 in [MS-NLMP]). The hash includes `domain` in upper case,
// so the AUTHENTICATE message must name the domain in upper case too.
Shredder ntlmV2Hash(std::string_view ntHash, std::string_view user, std::string_view domain);

// Encrypts `data`, a multiple of 8 bytes, with DES under a 7-byte key. Throws KCryptException when
// a size is wrong.
Shredder DesEncrypt7(std::string_view key, std::string_view data);
// Applies `DesEncrypt7` twice, once with each half of a 14-byte key.
Shredder DesEncrypt14(std::string_view key, std::string_view data);

// The RC4 cipher. Each call of `crypt` continues the key stream, and encrypts and decrypts alike.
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

// Encrypts a new password for a SAMR request (SAMPR_ENCRYPTED_USER_PASSWORD in [MS-SAMR]). Throws
// BadDataException when the password has more than 256 UTF-16 units.
std::string SamPwdBuffer(const Shredder& password, std::string_view key);
// Encrypts a 16-byte `hash` with `key`, the first 14 bytes of another hash. The result proves to
// the controller that the sender knows both hashes.
std::string SamPwdVerifier(std::string_view key, std::string_view hash);

}  // namespace zorv
