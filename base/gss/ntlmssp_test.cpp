// The values are the examples of [MS-NLMP] 4.2.

#include "base/gss/ntlmssp.h"

#include <gtest/gtest.h>

#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/gss/ntlm_sealer.h"
#include "base/gss/ntlm_server.h"

namespace zorv {
namespace {

const NtlmIdentity USER{"Domain", "COMPUTER", "User", Shredder("Password")};
const NtlmNonces NONCES{std::string(8, '\xaa'), 0, Shredder(16, '\x55')};
const std::string SERVER_CHALLENGE = hexToBytes("0123456789abcdef");
const std::string TARGET_INFO =
    hexToBytes("02000c0044006f006d00610069006e0001000c0053006500720076006500720000000000");
const std::string CHALLENGE =
    hexToBytes(
        "4e544c4d53535000020000000c000c003800000033828ae20123456789abcdef0000000000000000"
        "2400240044000000060070170000000f530065007200760065007200") +
    TARGET_INFO;

TEST(Ntlm, GivesThePublishedResponsesOfVersion1) {
    const struct {
        uint32_t flags;
        const char *lm, *nt;
    } cases[] = {
        {0, "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13",
         "67c43011f30298a2ad35ece64f16331c44bdbed927841f94"},
        {ntlm::NEGOTIATE_EXTENDED_SESSIONSECURITY,
         "aaaaaaaaaaaaaaaa00000000000000000000000000000000",
         "7537f803ae367128ca458204bde7caf81e97ed2683267232"},
    };
    for (const auto& c : cases) {
        NtlmSSP client(USER, {.flags = c.flags, .version = 1, .genLMResponse = true});
        const NtlmAuthenticate answer = setMsgType3(client.answerChallenge(CHALLENGE, NONCES));
        EXPECT_EQ(toHex(answer.lmResponse), c.lm);
        EXPECT_EQ(toHex(answer.ntResponse), c.nt);
    }
}

// The example's key is made from a domain in mixed case, and it has four zeros behind the AV pairs.
TEST(Ntlm, GivesThePublishedResponsesOfVersion2) {
    const std::string key = hexToBytes("0c868a403bfd7a93a3001ef22ef02e3f");
    const NtlmV2Response response = genNtlmV2ResponseAndSessKey(key, SERVER_CHALLENGE, NONCES,
                                                                TARGET_INFO + std::string(4, '\0'));
    EXPECT_EQ(toHex(response.ntResponse.view().substr(0, 16)), "68cd0ab851e51c96aabc927bebef6a1c");
    EXPECT_EQ(toHex(response.sessionBaseKey), "8de40ccadbc14a82f15cb0ad0de95ca3");
    EXPECT_EQ(toHex(genLmV2Response(key, SERVER_CHALLENGE, NONCES.clientChallenge)),
              "86c35097ac9cec102554764a57cccc19aaaaaaaaaaaaaaaa");
}

TEST(Ntlm, SealsAsPublishedAndTakesEachMessageOnce) {
    constexpr auto DIRECTION = NtlmSealer::Direction::clientToServer;
    NtlmSealer sender(NONCES.exportedSessionKey, DIRECTION);
    std::string sealed = utf8ToUtf16Buffer("Plaintext");
    const std::string signature = sender.sealMessage(sealed, sealed);
    EXPECT_EQ(toHex(sealed), "54e50165bf1936dc996020c1811b0f06fb5f");
    EXPECT_EQ(toHex(signature), "010000007fb38ec5c55d497600000000");

    NtlmSealer receiver(NONCES.exportedSessionKey, DIRECTION);
    std::string message = sealed;
    EXPECT_TRUE(receiver.unsealMessage(message, message, signature));
    EXPECT_EQ(utf16BufferToUtf8(message), "Plaintext");
    EXPECT_FALSE(receiver.unsealMessage(sealed, sealed, signature));
}

TEST(Ntlm, ClientAndServerUnderstandEachOther) {
    NtlmSSP client({"odd", "HOST1", "jörg", Shredder("secret")}, {.netlogonMode = true});
    const NtlmNegotiate hello = setMsgType1(client.genNegotiate());
    EXPECT_EQ(hello.clientFlags, 0xE008B297);
    EXPECT_EQ(hello.domain + "/" + hello.workstation, "ODD/HOST1");

    const NtlmTarget target{"corp", "web1", "CORP.TEST", "WEB1.corp.test", "corp.test"};
    const NtlmChallenge challenge = genChallenge(hello.clientFlags, target);
    const std::string message = client.answerChallenge(challenge.message, NONCES);
    EXPECT_EQ(NetBuf(message).getUint32At(60), 0xE088B295);
    EXPECT_TRUE(client.exportedSessionKey().empty());

    const NtlmAuthenticate answer = setMsgType3(message);
    EXPECT_EQ(utf16BufferToUtf8(answer.user), "jörg");
    EXPECT_EQ(answer.ntResponse,
              genNtlmV2ResponseAndSessKey(ntlmV2Hash(ntHash(Shredder("secret")), "jörg", "odd"),
                                          challenge.serverChallenge, NONCES, genTargetInfo(target))
                  .ntResponse);
}

TEST(Ntlm, RefusesOtherAndCutMessages) {
    EXPECT_THROW(setMsgType3(CHALLENGE), NTLMException);
    EXPECT_THROW(NtlmSSP(USER).answerChallenge("X" + CHALLENGE.substr(1)), NTLMException);
    for (size_t size = 0; size < CHALLENGE.size(); ++size)
        EXPECT_THROW(NtlmSSP(USER).answerChallenge(CHALLENGE.substr(0, size)), NetBufException);
}

}  // namespace
}  // namespace zorv
