#include "base/gss/ntlm_responses.h"

#include "base/foundation/file_time.h"
#include "base/gss/ntlm_message.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/windows_hashes.h"
#include "base/system/random_util.h"
#include "safe/clock.h"

namespace zorv {

NtlmNonces NtlmNonces::generate() {
    constexpr size_t SESSION_KEY_SIZE = 16;
    return {std::string(Generate(NTLM_CHALLENGE_SIZE).view()), unixTimeToFileTime(wallSeconds()),
            Generate(SESSION_KEY_SIZE)};
}

NtlmV2Response genNtlmV2ResponseAndSessKey(std::string_view key, std::string_view serverChallenge,
                                           const NtlmNonces& nonces, std::string_view targetInfo) {
    NetBuf blob;
    blob.putUint8(1);  // the version of this response
    blob.putUint8(1);  // the highest version that the client knows
    blob.fill(0, 6);
    blob.putUint64(static_cast<uint64_t>(nonces.timestamp));
    blob.putBytes(nonces.clientChallenge);
    blob.putUint32(0);
    blob.putBytes(targetInfo);

    const HMacMD5 hmac(key);
    const Shredder proof = hmacMD5OfParts(hmac, {serverChallenge, blob.data()});
    NtlmV2Response response{proof, hmac.digest(proof)};
    response.ntResponse.append(blob.data());
    return response;
}

Shredder genLmV2Response(std::string_view key, std::string_view serverChallenge,
                         std::string_view clientChallenge) {
    Shredder response = hmacMD5OfParts(HMacMD5(key), {serverChallenge, clientChallenge});
    response.append(clientChallenge);
    return response;
}

Shredder genNtlmV1Response(std::string_view hash, std::string_view challenge) {
    constexpr size_t DES_KEY_SIZE = 7, KEYS_SIZE = 3 * DES_KEY_SIZE;
    Shredder keys(hash);
    keys.append(std::string(KEYS_SIZE, '\0'));
    Shredder response;
    for (size_t start = 0; start < KEYS_SIZE; start += DES_KEY_SIZE)
        response.append(DesEncrypt7(keys.view().substr(start, DES_KEY_SIZE), challenge));
    return response;
}

}  // namespace zorv
