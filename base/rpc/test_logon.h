// For tests: the NTLM responses and password changes of a client, and a stand-in for the host's
// agent.
#pragma once

#include "base/domains/joined_domain.h"
#include "base/gss/ntlm_responses.h"
#include "base/gss/ntlm_server.h"
#include "base/kerberos/windows_hashes.h"
#include "base/locate/startup.h"
#include "base/rpc/netlogon_types.h"
#include "base/rpc/sam_service.h"

namespace zorv {

inline const std::string SAMPLE_PASSWORD = "Sample.pass1";

inline void actAsJoinedHost() {
    startLocating();
    setJoinedDomain(JoinedDomain{.domain = "CORP.TEST"});
}

struct ClientLogon {
    NetworkLogon logon;
    Shredder sessionKey;
};

inline ClientLogon clientLogon(const std::string& user,
                               const std::string& password = SAMPLE_PASSWORD,
                               const std::string& domain = "CORP") {
    const std::string challenge = "8 bytes!";
    const NtlmV2Response response = genNtlmV2ResponseAndSessKey(
        ntlmV2Hash(ntHash(Shredder(password)), user, domain), challenge, NtlmNonces::generate(),
        genTargetInfo({"CORP", "HOST1", "corp.test", "host1.corp.test", "corp.test"}));
    return {{user, domain, challenge, response.ntResponse}, response.sessionBaseKey};
}

inline SamChgPwdUserParams passwordChange(const std::string& user, const std::string& from,
                                          const std::string& to) {
    const Shredder oldHash = ntHash(Shredder(from));
    return {user, SamPwdBuffer(Shredder(to), oldHash),
            SamPwdVerifier(ntHash(Shredder(to)).view().substr(0, 14), oldHash)};
}

}  // namespace zorv
