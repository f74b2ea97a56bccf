#include "base/rpc/netlogon_credentials.h"

#include "base/foundation/bytes.h"
#include "base/kerberos/aes.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/keytab.h"
#include "safe/clock.h"

namespace zorv {

namespace {

constexpr size_t KEY_SIZE = 16;
constexpr char ZERO_BYTES[16] = {};
constexpr std::string_view ZERO_IV(ZERO_BYTES, sizeof ZERO_BYTES);

Shredder computeSessionKey(std::string_view machineKey, const std::string& challenges) {
    return Shredder(hmacSHA256(machineKey, challenges).view().substr(0, KEY_SIZE));
}

}  // namespace

NetLogonCredentials::NetLogonCredentials(std::string_view machineKey,
                                         std::string_view clientChallenge,
                                         std::string_view serverChallenge)
    : m_sessionKey(
          computeSessionKey(machineKey, std::string(clientChallenge).append(serverChallenge))),
      m_storedCredential(computeCredential(clientChallenge)),
      m_sequence(static_cast<uint32_t>(wallSeconds())) {}

std::string NetLogonCredentials::computeCredential(std::string_view challenge) const {
    std::string credential(challenge);
    aesCfb8Crypt(credential, m_sessionKey, ZERO_IV, CipherDirection::encrypt);
    return credential;
}

Shredder NetLogonCredentials::decryptUserSessionKey(std::string_view encrypted) const {
    Shredder key(encrypted);
    aesCfb8Crypt({key.data(), key.size()}, m_sessionKey, ZERO_IV, CipherDirection::decrypt);
    return key;
}

void NetLogonCredentials::addToStoredCredential(uint32_t amount) {
    writeUint32LE(m_storedCredential.data(), readUint32LE(m_storedCredential.data()) + amount);
}

std::string NetLogonCredentials::nextAuthenticator() {
    m_sequence += 2;
    addToStoredCredential(m_sequence);
    std::string authenticator = computeCredential(m_storedCredential);
    authenticator.resize(SIZE + sizeof m_sequence);
    writeUint32LE(&authenticator[SIZE], m_sequence);
    // The controller advances the chain by one for its reply.
    addToStoredCredential(1);
    return authenticator;
}

bool NetLogonCredentials::isReturnCredential(std::string_view credential) const {
    return isSameDigest(credential, computeCredential(m_storedCredential));
}

Shredder sessionKeyFromKeytab(std::string_view clientChallenge, std::string_view serverChallenge) {
    return computeSessionKey(getHostKeytabEntry(false).key,
                             std::string(clientChallenge).append(serverChallenge));
}

}  // namespace zorv
