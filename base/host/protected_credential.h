// A user name with a password that the host must keep on its disk, such as that of an HTTP proxy.
// The password is sealed with a key of the machine's account, so it can be read only as long as the
// host's keytab has that key, and must be sealed anew when the machine's password changes.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

// The codes of CredApiException.
inline constexpr int CRED_API_NO_MEMORY = 1;
inline constexpr int CRED_API_CANNOT_DECODE = 2;
inline constexpr int CRED_API_CANNOT_ENCODE = 3;
inline constexpr int CRED_API_NO_KEY = 7;

// One thread at a time may use an object.
class ProtectedCredential final {
public:
    // The credential's file is "/var/velmorix/NAME.cred". Nothing is read yet.
    explicit ProtectedCredential(std::string_view name);

    const std::string& path() const { return m_path; }
    // Returns the user name, or an empty string when no credential is loaded.
    std::string userName() const { return m_record ? m_record->userName : ""; }

    // Seals the secret with the machine's newest key. Throws CredApiException when there is none.
    void setCred(std::string_view userName, std::string_view secret);
    // Unseals the secret; returns nothing when no credential is loaded. Throws CredApiException
    // when the keytab has no key of the recorded version and enctype, and KCryptException when none
    // of the matching keys decrypts the secret.
    std::optional<Shredder> getSecret() const;
    // Seals the loaded secret again with the newest key. Call `writeFile` to store the result.
    void reseal();

    // Replaces the file in one step. Throws IOException, and CredApiException when no credential is
    // loaded.
    void writeFile() const;
    // Loads the credential from its file. Throws AlreadyException when a credential is loaded and
    // `reload` is false, FileSecurityException when the file is missing or others could have
    // written it, and CredApiException when the file is malformed or stays locked.
    void readFile(bool reload);
    // Removes the file and forgets the credential. Throws IOException.
    void cleanup();
    void clear() { m_record.reset(); }

private:
    struct Record {
        std::string userName;
        krb5_kvno kvno;
        krb5_enctype enctype;
        std::string sealedSecret;
    };
    static std::string encode(const Record& record);
    static Record decode(std::string_view bytes);

    std::string m_path;
    std::optional<Record> m_record;
};

}  // namespace zorv
