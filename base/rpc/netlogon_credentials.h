// The session key and the chain of authenticators of a secure channel ([MS-NRPC] 3.1.4), always
// with AES. The computer and the controller both compute them from the computer's key and two
// challenges.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

class NetLogonCredentials final {
public:
    // The size of a challenge and of a credential, in bytes.
    static constexpr size_t SIZE = 8;

    // `machineKey` is the NT hash of the computer's password.
    NetLogonCredentials(std::string_view machineKey, std::string_view clientChallenge,
                        std::string_view serverChallenge);

    const Shredder& sessionKey() const { return m_sessionKey; }
    // Computes the credential for the client's or the server's challenge. A credential proves that
    // its sender knows the key.
    std::string computeCredential(std::string_view challenge) const;

    // Returns the NETLOGON_AUTHENTICATOR for the next call and advances the chain. The controller
    // stays in step only if that call reaches it.
    std::string nextAuthenticator();
    // Whether `credential`, from the controller's reply, answers the last `nextAuthenticator`.
    bool isReturnCredential(std::string_view credential) const;

    // Encrypt a secret in a call's arguments, and decrypt the user's session key in its result.
    std::string encryptLogonData(std::string_view data) const { return computeCredential(data); }
    Shredder decryptUserSessionKey(std::string_view encrypted) const;

private:
    void addToStoredCredential(uint32_t amount);

    const Shredder m_sessionKey;
    std::string m_storedCredential;
    uint32_t m_sequence;
};

// The session key that this host and a controller derive from these two challenges, with the
// machine key in the host's keytab. Throws what `getHostKeytabEntry` throws.
Shredder sessionKeyFromKeytab(std::string_view clientChallenge, std::string_view serverChallenge);

}  // namespace zorv
