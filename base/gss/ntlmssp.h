// The client's side of an NTLM logon ([MS-NLMP]): NEGOTIATE goes out, CHALLENGE comes back, and
// AUTHENTICATE answers it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"
#include "base/gss/ntlm_message.h"
#include "base/gss/ntlm_responses.h"

namespace zorv {

struct NtlmIdentity {
    // The NetBIOS names of the user's domain and of this computer, and the account name.
    std::string domain{};
    std::string workstation{};
    std::string user{};
    // Either the password or its NT hash is enough. Only the LM response of NTLMv1 needs the
    // password itself.
    Shredder password{};
    Shredder ntHash{};
};

struct NtlmOptions {
    uint32_t flags = ntlm::DEFAULT_FLAGS;
    // 2 selects NTLMv2. Any other number gives NTLMv1 responses and no session key.
    int version = 2;
    bool genLMResponse = false;
    // Set when the responses go to a controller over NETLOGON, which derives the session key
    // itself.
    bool netlogonMode = false;
};

// The client's state during one logon. Use a new object for each logon.
class NtlmSSP final {
public:
    explicit NtlmSSP(NtlmIdentity identity, NtlmOptions options = {});

    std::string genNegotiate() const;

    // Reads the server's CHALLENGE and returns the AUTHENTICATE message. Throws NTLMException for
    // another message, and NetBufException for a damaged one.
    std::string answerChallenge(std::string_view challenge,
                                const NtlmNonces& nonces = NtlmNonces::generate());

    // The key for `NtlmSealer`. It is empty before `answerChallenge`, and when the logon has no
    // session key.
    const Shredder& exportedSessionKey() const { return m_exportedSessionKey; }

private:
    struct Challenge {
        uint32_t serverFlags = 0;
        std::string serverChallenge;
        std::string targetInfo;
    };
    struct Responses {
        Shredder lm;
        Shredder nt;
        Shredder encryptedSessionKey;
    };

    static Challenge setMsgType2(std::string_view message);
    Responses genV1Responses(const Challenge& challenge, const NtlmNonces& nonces) const;
    Responses genV2Responses(const Challenge& challenge, const NtlmNonces& nonces);
    std::string ntlmAuth3(const Responses& responses, uint32_t serverFlags) const;

    NtlmIdentity m_identity;
    NtlmOptions m_options;
    Shredder m_exportedSessionKey;
};

}  // namespace zorv
