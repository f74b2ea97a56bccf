/*
 * Computes digests and HMACs with OpenSSL. The public functions ask `FIPSHelper` first, then let a
 * helper write the result into a `Shredder` of the algorithm's size. Variants that take `Parts`
 * join the pieces and pass them on to the plain ones. `HMacMD5` differs in that it asks once, when
 * it is constructed, and can then be used for many messages.
 */
#include "base/kerberos/digests.h"

#include <krb5.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/md4.h>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "base/system/crypt_salt.h"

// OpenSSL has MD4 only by its own function, unless the host allows old algorithms.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace zorv {

namespace {

// Kerberos checksum types, of which the last three are our own.
enum ChecksumType { SHA1 = 9, HMAC_SHA256 = -200, HMAC_SHA1 = -201, SHA256 = -202 };

void requireAllowed(ChecksumType type) {
    if (!FIPSHelper::isChecksumTypeAllowed(type))
        throw FipsNonCompliantException(VS("checksum type %d is not allowed in FIPS mode", type),
                                        1);
}

unsigned char* bytesOf(Shredder& digest) { return reinterpret_cast<unsigned char*>(digest.data()); }

Shredder digestOf(const EVP_MD* type, std::string_view bytes, const char* failure) {
    // OpenSSL writes straight into this buffer, so it must have its full size before the call, for
    // example 32 bytes for SHA-256.
    Shredder digest(static_cast<size_t>(EVP_MD_get_size(type)), '\0');
    if (!EVP_Digest(bytes.data(), bytes.size(), bytesOf(digest), nullptr, type, nullptr))
        throw KerberosException(failure, KRB5_CRYPTO_INTERNAL);
    return digest;
}

Shredder hmacOf(const EVP_MD* type, std::string_view key, std::string_view bytes,
                const char* failure) {
    Shredder digest(static_cast<size_t>(EVP_MD_get_size(type)), '\0');
    // Without a key there would be no result.
    const char* keyBytes = key.empty() ? "" : key.data();
    if (!HMAC(type, keyBytes, static_cast<int>(key.size()),
              reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), bytesOf(digest),
              nullptr))
        throw KerberosException(failure, KRB5_CRYPTO_INTERNAL);
    return digest;
}

// The pieces can be secrets, such as the password in `unixCrypt`, so the joined copy is a
// `Shredder` too. Boundaries leave no trace: {"ab", "c"} and {"a", "bc"} give the same digest.
Shredder join(Parts parts) {
    Shredder joined;
    for (const std::string_view part : parts) joined.append(part);
    return joined;
}

}  // namespace

Shredder md4Digest(std::string_view bytes) {
    FIPSHelper::checkNonCompliant("MD4");
    Shredder digest(MD4_DIGEST_LENGTH, '\0');
    MD4(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), bytesOf(digest));
    return digest;
}

Shredder md5Digest(std::string_view bytes) {
    FIPSHelper::checkNonCompliant("MD5 checksum");
    return digestOf(EVP_md5(), bytes, "MD5 Hash failed");
}

Shredder md5OfParts(Parts parts) { return md5Digest(join(parts)); }

Shredder SHA1Hash(std::string_view bytes) {
    requireAllowed(SHA1);
    return digestOf(EVP_sha1(), bytes, "while generate SHA1 hash.");
}

Shredder sha256Hash(std::string_view bytes) {
    requireAllowed(SHA256);
    return digestOf(EVP_sha256(), bytes, "while generate SHA256 hash");
}

Shredder hmacSHA1(std::string_view key, std::string_view bytes) {
    requireAllowed(HMAC_SHA1);
    return hmacOf(EVP_sha1(), key, bytes, "while generating HMAC-SHA1 hash.");
}

Shredder hmacSHA256(std::string_view key, std::string_view bytes) {
    requireAllowed(HMAC_SHA256);
    return hmacOf(EVP_sha256(), key, bytes, "while generate HMAC-SHA256 session key.");
}

// An object can't exist unless this check has passed, which is why `digest` doesn't repeat it.
HMacMD5::HMacMD5(std::string_view key) : m_key(key) { FIPSHelper::checkNonCompliant("HMacMD5"); }

Shredder HMacMD5::digest(std::string_view bytes) const {
    return hmacOf(EVP_md5(), m_key, bytes, "HMAC-MD5 Hash failed");
}

Shredder hmacMD5OfParts(const HMacMD5& hmac, Parts parts) { return hmac.digest(join(parts)); }

bool isSameDigest(std::string_view a, std::string_view b) {
    // The size is compared first because `CRYPTO_memcmp` reads the same number of bytes from both.
    // Only the contents are compared in constant time; different sizes return at once.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

std::string unixCrypt(std::string_view password, std::string_view salt) {
    // The password comes before the salt, and the salt is hashed whole, with its prefix. For "pw"
    // and "$5$ab" the input is "pw$5$ab", and the result starts with "$5$ab".
    const Shredder salted = join({password, salt});
    const int type = cryptHashType(salt);
    // The salt also decides which FIPS check applies, since each of the three functions makes its
    // own.
    const Shredder digest = type == CRYPT_MD5      ? md5Digest(salted)
                            : type == CRYPT_SHA256 ? sha256Hash(salted)
                                                   : md4Digest(salted);
    return std::string(salt) + printableOrHex(digest);
}

}  // namespace zorv
