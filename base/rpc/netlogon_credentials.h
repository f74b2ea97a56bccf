// What a computer and a controller both compute from the computer's key and two challenges
// ([MS-NRPC] 3.1.4), always with AES: the session key, and the chain of authenticators.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

class NetLogonCredentials final {
public:
    // Of challenges and credentials.
    static constexpr size_t SIZE = 8;

    // `machineKey` is the NT hash of the computer's password.
    NetLogonCredentials(std::string_view machineKey, std::string_view clientChallenge,
                        std::string_view serverChallenge);

    const Shredder& sessionKey() const { return m_sessionKey; }
    // What proves to the other side that this side knows the key, for one of the two challenges.
    std::string computeCredential(std::string_view challenge) const;

    // The NETLOGON_AUTHENTICATOR for the next call. The controller follows the chain only if that
    // call reaches it.
    std::string nextAuthenticator();
    // Whether the controller's credential in a reply belongs to the last of these.
    bool isReturnCredential(std::string_view credential) const;

    // For secrets in the arguments and results of calls.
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
