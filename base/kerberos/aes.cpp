#include "base/kerberos/aes.h"

#include <krb5.h>
#include <openssl/evp.h>

#include <memory>

#include "base/foundation/exception.h"
#include "base/kerberos/fips.h"

namespace zorv {

namespace {

constexpr size_t KEY_SIZE = 16;

void require(bool condition, const std::string& failure, int code = KRB5_CRYPTO_INTERNAL) {
    if (!condition) throw KCryptException(failure, code);
}

// Never returns null, since a null input tells OpenSSL to do something else.
const unsigned char* inputOf(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.empty() ? "" : bytes.data());
}
unsigned char* outputOf(std::string& bytes) {
    return reinterpret_cast<unsigned char*>(bytes.data());
}

struct CipherRelease {
    void operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }
};
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, CipherRelease>;

// Returns a cipher that is ready for a text of `textSize` bytes. `tag` is null for encryption.
Cipher startCcm(CipherDirection direction, size_t textSize, std::string_view key,
                std::string_view nonce, size_t tagSize, char* tag, std::string_view more) {
    if (!FIPSHelper::isCipherAllowed("aes-128-ccm"))
        throw FipsNonCompliantException("encryption aes-128-ccm is not allowed in FIPS mode", 1);
    const std::string where = direction == CipherDirection::encrypt ? "KCrypt::aes128CcmEncrypt - "
                                                                    : "KCrypt::aes128CcmDecrypt - ";
    require(key.size() == KEY_SIZE, where + "Invalid key length", KRB5_BAD_KEYSIZE);
    Cipher cipher(EVP_CIPHER_CTX_new());
    require(cipher != nullptr, where + "Allocating memory for cipher context failed");
    const int way = static_cast<int>(direction);
    require(EVP_CipherInit_ex(cipher.get(), EVP_aes_128_ccm(), nullptr, nullptr, nullptr, way) > 0,
            where + "Init failed");
    require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_IVLEN,
                                static_cast<int>(nonce.size()), nullptr) > 0,
            where + "Nonce length set failed");
    require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, static_cast<int>(tagSize),
                                tag) > 0,
            where + "Tag set failed");
    require(
        EVP_CipherInit_ex(cipher.get(), nullptr, nullptr, inputOf(key), inputOf(nonce), way) > 0,
        where + "Key/Nonce set failed");
    int done = 0;
    require(EVP_CipherUpdate(cipher.get(), nullptr, &done, nullptr, static_cast<int>(textSize)) > 0,
            where + "Input data length set failed");
    require(more.empty() || EVP_CipherUpdate(cipher.get(), nullptr, &done, inputOf(more),
                                             static_cast<int>(more.size())) > 0,
            where + "AAD set failed");
    return cipher;
}

}  // namespace

std::string aes128CcmEncrypt(std::string_view clear, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more) {
    const Cipher cipher =
        startCcm(CipherDirection::encrypt, clear.size(), key, nonce, tagSize, nullptr, more);
    std::string sealed(clear.size() + tagSize, '\0');
    int done = 0;
    require(EVP_CipherUpdate(cipher.get(), outputOf(sealed), &done, inputOf(clear),
                             static_cast<int>(clear.size())) > 0,
            "KCrypt::aes128CcmEncrypt - Encrypt failed");
    require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, static_cast<int>(tagSize),
                                sealed.data() + clear.size()) > 0,
            "KCrypt::aes128CcmEncrypt - Get tag failed");
    return sealed;
}

std::string aes128CcmDecrypt(std::string_view sealed, std::string_view key, std::string_view nonce,
                             size_t tagSize, std::string_view more) {
    require(sealed.size() >= tagSize, "KCrypt::aes128CcmEncrypt - Bad input length",
            KRB5_BAD_MSIZE);
    const size_t size = sealed.size() - tagSize;
    std::string text(sealed.substr(0, size));
    aes128CcmDecryptInPlace(text, std::string(sealed.substr(size)), key, nonce, more);
    return text;
}

void aes128CcmDecryptInPlace(std::span<char> text, std::string tag, std::string_view key,
                             std::string_view nonce, std::string_view more) {
    const Cipher cipher =
        startCcm(CipherDirection::decrypt, text.size(), key, nonce, tag.size(), tag.data(), more);
    // With a null pointer OpenSSL would not check the tag.
    unsigned char none = 0;
    auto* data = text.empty() ? &none : reinterpret_cast<unsigned char*>(text.data());
    int done = 0;
    require(EVP_CipherUpdate(cipher.get(), data, &done, data, static_cast<int>(text.size())) > 0,
            "KCrypt::aes128CcmEncrypt - Decrypt failed");
}

std::string aes128CmacSign(std::string_view bytes, std::string_view key) {
    if (!FIPSHelper::isMacAllowed("aes-128-cmac"))
        throw FipsNonCompliantException("checksum type aes-128-cmac is not allowed in FIPS mode",
                                        1);
    require(key.size() == KEY_SIZE, "KCrypt::aes128CmacSign - Invalid key length",
            KRB5_BAD_KEYSIZE);
    std::string signature(16, '\0');
    size_t size = 0;
    require(EVP_Q_mac(nullptr, "CMAC", nullptr, "AES-128-CBC", nullptr, key.data(), key.size(),
                      inputOf(bytes), bytes.size(), outputOf(signature), signature.size(), &size),
            "KCrypt::aes128CmacSign - Generate signature failed");
    return signature;
}

void aesCfb8Crypt(std::span<char> bytes, std::string_view key, std::string_view iv,
                  CipherDirection direction) {
    require(key.size() == KEY_SIZE && iv.size() == KEY_SIZE,
            "aesCfb8Crypt - Invalid key or IV length", KRB5_BAD_KEYSIZE);
    const Cipher cipher(EVP_CIPHER_CTX_new());
    auto* data = reinterpret_cast<unsigned char*>(bytes.data());
    int done = 0;
    require(
        cipher &&
            EVP_CipherInit_ex(cipher.get(), EVP_aes_128_cfb8(), nullptr, inputOf(key), inputOf(iv),
                              static_cast<int>(direction)) > 0 &&
            EVP_CipherUpdate(cipher.get(), data, &done, data, static_cast<int>(bytes.size())) > 0,
        "aesCfb8Crypt - Cipher failed");
}

}  // namespace zorv
