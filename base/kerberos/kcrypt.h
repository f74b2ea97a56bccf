// Encryption with a Kerberos key. All functions throw KCryptException.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/foundation/shredder.h"
#include "base/kerberos/handles.h"

namespace zorv {

// One key and what it is used for. Threads may share it.
class KCrypt final {
public:
    // What is encrypted.
    enum class Form {
        exact,
        // With zeros up to a multiple of 8 bytes, which stay when it is decrypted.
        padded,
        // The same behind its length, so that they don't.
        sized,
    };

    // An empty key makes a random one. Also throws FipsNonCompliantException.
    KCrypt(krb5_enctype enctype, std::string_view key, krb5_keyusage usage);
    KCrypt(const std::string& enctype, std::string_view key, krb5_keyusage usage);

    // `state` carries the cipher's state from one call to the next.
    std::string encrypt(std::string_view clear, Form form, krb5_data* state = nullptr) const;
    Shredder decrypt(std::string_view sealed, Form form, krb5_data* state = nullptr) const;

    // The same in place, in the form `sized`.
    void encryptString(SecureString& text) const;
    void decryptString(SecureString& text) const;

private:
    KerberosKeyblock m_key;
    const krb5_keyusage m_usage;
};

}  // namespace zorv
