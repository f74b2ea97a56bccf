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
    // NetBIOS names.
    std::string domain{};
    std::string workstation{};
    std::string user{};
    // One of the two is enough. Only the LM response of version 1 needs the password itself.
    Shredder password{};
    Shredder ntHash{};
};

struct NtlmOptions {
    uint32_t flags = ntlm::DEFAULT_FLAGS;
    // Every other number gives the responses of version 1, and no session key.
    int version = 2;
    bool genLMResponse = false;
    // The logon is passed to a controller over NETLOGON, which makes the session key itself.
    bool netlogonMode = false;
};

// One object serves one logon.
class NtlmSSP final {
public:
    explicit NtlmSSP(NtlmIdentity identity, NtlmOptions options = {});

    std::string genNegotiate() const;

    // Reads the server's CHALLENGE and returns the AUTHENTICATE message. Throws NTLMException for
    // another message, and NetBufException for a damaged one.
    std::string answerChallenge(std::string_view challenge,
                                const NtlmNonces& nonces = NtlmNonces::generate());

    // What `NtlmSealer` takes. Empty before the challenge is answered, and for a logon without key.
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
