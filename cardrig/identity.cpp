/*
 * Carries out RSA operations with the two halves of a key pair. Work with the private key goes
 * through runOnCard to the card's PKCS#11 functions, and this code holds only a handle to that
 * key. Work with the public key is done by OpenSSL, with the key taken from the certificate.
 * provesPrivateKey joins the two: the card signs and OpenSSL verifies. Errors found here are
 * logged and thrown by fail, whereas a signature that does not match is an answer and gives false.
 */
#include "cardrig/identity.h"

#include <openssl/rand.h>
#include <openssl/rsa.h>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "cardrig/exceptions.h"
#include "cardrig/openssl_handles.h"

namespace smartcard {
namespace {

using namespace std::literals;
using zorv::VS;

zorv::LogCategory logger("smartcard.identity");

// What stands before a SHA-1 hash in its DigestInfo (RFC 8017, section 9.2).
constexpr auto SHA1_PREFIX = "\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x1a\x05\x00\x04\x14"sv;
// Room for the result of a key of 65,536 bits.
constexpr CK_ULONG LONGEST_RESULT = 8192;

[[noreturn]] void fail(const std::string& text) {
    LOG(logger, INFO, "%s", text.c_str());
    throw Exception(text);
}

// PKCS#11 and OpenSSL take input that they only read without `const`, or as unsigned bytes.
unsigned char* bytesOf(std::string_view data) {
    return reinterpret_cast<unsigned char*>(const_cast<char*>(data.data()));
}

// Describes a card operation by members of the function list, so that runOnCard can pick the
// functions from the table of whichever session it is given.
struct CardOperation {
    const char* function;
    // Names the operation in the error text for CKR_BUFFER_TOO_SMALL.
    const char* place;
    CK_C_SignInit CK_FUNCTION_LIST::*begin;
    CK_C_Sign CK_FUNCTION_LIST::*finish;
};
constexpr CardOperation SIGN{"C_Sign", " in Sign", &CK_FUNCTION_LIST::C_SignInit,
                             &CK_FUNCTION_LIST::C_Sign};
// Differs from SIGN in its error text only. The results differ because sign puts a DigestInfo in
// front of the hash, while encrypt passes its data on as it is.
constexpr CardOperation ENCRYPT{"C_Sign", " in Encrypt", SIGN.begin, SIGN.finish};
constexpr CardOperation DECRYPT{"C_Decrypt", "", &CK_FUNCTION_LIST::C_DecryptInit,
                                &CK_FUNCTION_LIST::C_Decrypt};

// Calls `finish` twice, first with a null buffer to learn the size and then for the result. In
// PKCS#11 the size query leaves the operation active, so one `begin` serves both calls.
std::string runOnCard(const TokenSession& session, CK_OBJECT_HANDLE key,
                      const CardOperation& operation, std::string_view input) {
    CK_MECHANISM mechanism{CKM_RSA_PKCS, nullptr, 0};
    if (const CK_RV result = (session.functions->*operation.begin)(session.handle, &mechanism, key))
        fail(VS("%sInit() failed [%lu]", operation.function, result));
    CK_ULONG size = 0;
    const auto finish = [&](unsigned char* output) {
        return (session.functions->*operation.finish)(session.handle, bytesOf(input), input.size(),
                                                      output, &size);
    };
    if (const CK_RV result = finish(nullptr)) fail(VS("Failed to get output size [%lu]", result));
    // The size comes from the module, and the cap keeps a wild value from causing a huge
    // allocation. A result that needs more room than that ends in CKR_BUFFER_TOO_SMALL.
    size = std::min(size, LONGEST_RESULT);
    std::string output(size, '\0');
    const CK_RV result = finish(bytesOf(output));
    if (result == CKR_BUFFER_TOO_SMALL)
        fail(VS("%s() failed%s due to CKR_BUFFER_TOO_SMALL [%lu]", operation.function,
                operation.place, result));
    if (result != CKR_OK) fail(VS("%s() failed [%lu]", operation.function, result));
    // The first size is only an upper bound: with a 2,048-bit key, the module may announce 256
    // bytes for a decryption and then deliver 32. The minimum keeps a reported size beyond the
    // buffer from adding zero bytes.
    output.resize(std::min<size_t>(size, output.size()));
    return output;
}

EVP_PKEY* rsaKeyOf(const Certificate& certificate) {
    EVP_PKEY* key = certificate.getPublicKey();
    if (!key) fail("X509_get_pubkey() failed: " + takeOpenSslError());
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) fail("The certificate's key is no RSA key");
    return key;
}

template <auto begin, auto finish>
std::string runWithPublicKey(const Certificate& certificate, const std::string& function,
                             std::string_view input) {
    EVP_PKEY* key = rsaKeyOf(certificate);
    const OpenSslPtr<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(key, nullptr));
    size_t size = EVP_PKEY_get_size(key);
    std::string output(size, '\0');
    // The order matters: `begin` sets the kind of operation, and the padding can only be set on a
    // context that has one.
    if (!context || begin(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1 ||
        finish(context.get(), bytesOf(output), &size, bytesOf(input), input.size()) != 1)
        fail(function + "() failed: " + takeOpenSslError());
    // `size` went in as the room in the buffer and came back as the length used, which is shorter
    // when padding has been removed.
    output.resize(size);
    return output;
}

}  // namespace

// CKM_RSA_PKCS pads its input but does not hash it, so the hash and its prefix are put together
// here. However long `data` is, 15 + 20 = 35 bytes go to the card.
std::string Identity::sign(std::string_view data) const {
    return runOnCard(m_session, m_key.handle, SIGN,
                     std::string(SHA1_PREFIX).append(zorv::SHA1Hash(data).view()));
}

bool Identity::verifySignature(std::string_view data, std::string_view signature) const {
    EVP_PKEY* key = rsaKeyOf(certificate());
    const OpenSslPtr<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    if (!context) fail("EVP_MD_CTX_new() failed: " + takeOpenSslError());
    // Starting at -1 makes a failed EVP_DigestVerifyInit count as an error and not as a signature
    // that does not match, which is 0.
    int result = -1;
    if (EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha1(), nullptr, key) == 1)
        result = EVP_DigestVerify(context.get(), bytesOf(signature), signature.size(),
                                  bytesOf(data), data.size());
    if (result == 1) return true;
    const std::string text =
        VS("EVP_VerifyFinal() failed (%d): %s", result, takeOpenSslError().c_str());
    if (result < 0) fail(text);
    LOG(logger, INFO, "%s", text.c_str());
    return false;
}

std::string Identity::encrypt(std::string_view data, Key key) const {
    LOG(logger, INFO, "%s key encryption", key == Key::privateKey ? "Private" : "Public");
    if (key == Key::privateKey) return runOnCard(m_session, m_key.handle, ENCRYPT, data);
    return runWithPublicKey<EVP_PKEY_encrypt_init, EVP_PKEY_encrypt>(certificate(),
                                                                     "RSA_public_encrypt", data);
}

std::string Identity::decrypt(std::string_view data, Key key) const {
    LOG(logger, INFO, "%s key decryption", key == Key::privateKey ? "Private" : "Public");
    if (key == Key::privateKey) return runOnCard(m_session, m_key.handle, DECRYPT, data);
    // Recovering removes the padding and returns what was inside. No digest is set, so none is
    // looked for.
    return runWithPublicKey<EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover>(
        certificate(), "RSA_public_decrypt", data);
}

bool Identity::provesPrivateKey() const {
    std::string challenge(32, '\0');
    // If this failure were ignored, the challenge could still be 32 zero bytes, and an old
    // signature would do as an answer.
    if (RAND_bytes(bytesOf(challenge), static_cast<int>(challenge.size())) != 1)
        fail("RAND_bytes() failed: " + takeOpenSslError());
    // False means that the card's key and the certificate do not belong together. A card that
    // cannot sign at all causes an exception instead.
    return verifySignature(challenge, sign(challenge));
}

}  // namespace smartcard
