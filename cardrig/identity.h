// A private key on the card with the certificate that belongs to it. All operations are RSA with
// PKCS #1 v1.5 padding, and throw smartcard::Exception on failure.
#pragma once

#include <string>
#include <string_view>

#include "cardrig/token.h"

namespace smartcard {

// Selects the key of an operation. The card works with the private key, this process with the
// public key.
enum class Key { privateKey, publicKey };

class Identity final {
public:
    // The session must stay open while the identity is used.
    Identity(const TokenSession& session, CardKey key)
        : m_session(session), m_key(std::move(key)) {}

    const Certificate& certificate() const { return m_key.certificate; }

    // Both use SHA-1 as the digest.
    std::string sign(std::string_view data) const;
    bool verifySignature(std::string_view data, std::string_view signature) const;

    // What is encrypted with one key is decrypted with the other. Encrypting with the private key
    // is signing without a digest.
    std::string encrypt(std::string_view data, Key key) const;
    std::string decrypt(std::string_view data, Key key) const;

    // Whether the card holds the certificate's private key. The card must sign fresh random bytes.
    bool provesPrivateKey() const;

private:
    TokenSession m_session;
    CardKey m_key;
};

}  // namespace smartcard
