// Encryption with a Kerberos key. All functions throw KCryptException.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/foundation/shredder.h"
#include "base/kerberos/handles.h"

namespace zorv {

// A key and its key usage number. Several threads may use one object.
class KCrypt final {
public:
    // How the plaintext is laid out before encryption.
    enum class Form {
        // As it is.
        exact,
        // Padded with zeros to a multiple of 8 bytes. Decryption returns the padding too.
        padded,
        // Preceded by its length (4 bytes, little-endian) and then padded. Decryption returns
        // exactly the original bytes.
        sized,
    };

    // An empty `key` generates a random key. Throws FipsNonCompliantException when FIPS mode
    // forbids the enctype.
    KCrypt(krb5_enctype enctype, std::string_view key, krb5_keyusage usage);
    KCrypt(const std::string& enctype, std::string_view key, krb5_keyusage usage);

    // `state` carries the cipher's state from one call to the next.
    std::string encrypt(std::string_view clear, Form form, krb5_data* state = nullptr) const;
    Shredder decrypt(std::string_view sealed, Form form, krb5_data* state = nullptr) const;

    // Replace `text` by its encryption or decryption, in the form `sized`.
    void encryptString(SecureString& text) const;
    void decryptString(SecureString& text) const;

private:
    KerberosKeyblock m_key;
    const krb5_keyusage m_usage;
};

}  // namespace zorv
