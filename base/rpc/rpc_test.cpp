// Against a server that lies.

#include <gmock/gmock.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/hex.h"
#include "base/rpc/netlogon.h"
#include "base/rpc/rpc_error.h"
#include "base/rpc/rpc_sec_channel.h"
#include "base/rpc/rpc_sec_ntlm.h"
#include "base/rpc/sam.h"
#include "base/rpc/test_logon.h"
#include "base/rpc/test_transport.h"
#include "base/smb/test_messages.h"

namespace zorv {
namespace {

using Script = std::deque<std::string>;

constexpr uint8_t FIRST = 1, LAST = 2;
constexpr size_t TYPE_AT = 2, CALL_ID_AT = 12;

// Accepts NDR and takes fragments of 2,048 bytes.
const std::string BIND_ACK = hexToBytes(
    "05000c03100000003800000001000000b8100008000000000000000001000000"
    "00000000045d888aeb1cc9119fe808002b10486002000000");

std::string with(std::string pdu, size_t offset, int byte) {
    pdu[offset] = static_cast<char>(byte);
    return pdu;
}

std::string response(std::string_view stub, int callId = 1, uint8_t flags = FIRST | LAST) {
    return with(with(makeRequestPdu(callId, 0, stub), TYPE_AT, 2), 3, flags);
}

std::string withVerifier(std::string pdu, const std::string& trailer, const std::string& token) {
    pdu += hexToBytes(trailer) + token;
    setPduLengths(pdu, pdu.size(), token.size());
    return pdu;
}

template <class Client = RPCClient>
Client boundClient(Script script, std::unique_ptr<RpcSec> provider = std::make_unique<RpcSec>()) {
    script.push_front(BIND_ACK);
    Client client(std::make_unique<ScriptedTransport>(script), std::move(provider));
    client.bindEndPoint("netlogon");
    return client;
}

TEST(RPCClient, TakesOnlyAWholeReplyToItsCall) {
    EXPECT_EQ(boundClient({response("one", 1, FIRST), response("", 1, 0), response("two", 1, LAST)})
                  .transaction(0, ""),
              "onetwo");

    const std::string good = response("stub");
    Script endless(300, response(std::string(4000, 'x'), 1, 0));
    endless.front()[3] = FIRST;
    const struct {
        const char* name;
        Script script;
        uint32_t status;
    } cases[] = {
        {"longer than it says", {good + "x"}, ntstatus::RPC_BAD_STUB_DATA},
        {"version", {with(good, 0, 4)}, winerror::RPC_INVALID_VERS_OPTION},
        {"big-endian", {with(good, 4, 0)}, winerror::RPC_UNSUPPORTED_TRANS_SYN},
        {"other call", {with(good, CALL_ID_AT, 2)}, winerror::RPC_INVALID_RPC_PROTSEQ},
        {"no response", {BIND_ACK}, winerror::RPC_UNEXPECTED},
        {"first fragment lost", {response("two", 1, LAST)}, winerror::RPC_UNEXPECTED},
        {"first fragment twice", {response("one", 1, FIRST), good}, winerror::RPC_UNEXPECTED},
        {"endless", endless, ntstatus::RPC_BAD_STUB_DATA},
        {"fault",
         {response("one", 1, FIRST), with(response(hexToBytes("05000000")), TYPE_AT, 3)},
         5},
        {"fault that claims success",
         {with(response(std::string(4, '\0')), TYPE_AT, 3)},
         winerror::RPC_UNEXPECTED},
    };
    for (const auto& c : cases)
        EXPECT_EQ(failureOf([&] { boundClient(c.script).transaction(0, ""); }), c.status) << c.name;
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_THROW(boundClient({good.substr(0, size)}).transaction(0, ""), RPCException) << size;
}

TEST(RPCClient, SendsNoMoreThanTheServerTakes) {
    RPCClient client = boundClient({response("ok")});
    EXPECT_EQ(failureOf([&] { client.transaction(0, std::string(2025, 'x')); }),
              ntstatus::INVALID_PARAMETER);
    client.sendRequest(0, std::string(2024, 'x'));
    EXPECT_EQ(client.recv(), "ok");
}

TEST(RPCClient, IsNotBoundByARefusalOrAtALowerLevel) {
    const std::string challenge = genChallenge(0, {}).message;
    const struct {
        std::string answer;
        uint32_t status;
    } cases[] = {
        {withVerifier(BIND_ACK, "0a06000001000000", challenge), 0},
        {withVerifier(BIND_ACK, "0a05000001000000", challenge), winerror::RPC_UNEXPECTED},
        {withVerifier(BIND_ACK, "1006000001000000", challenge), winerror::RPC_UNEXPECTED},
        {BIND_ACK, winerror::INVALID_TOKEN},
        {with(BIND_ACK, 10, 40), ntstatus::RPC_BAD_STUB_DATA},
        {with(BIND_ACK, 24, 200), ntstatus::RPC_BAD_STUB_DATA},
        {with(BIND_ACK, TYPE_AT, 13), winerror::RPC_UNEXPECTED},
        {with(BIND_ACK, 32, 2), winerror::RPC_NO_BINDINGS},
        {with(BIND_ACK, 36, 0), winerror::RPC_UNSUPPORTED_TRANS_SYN},
    };
    for (const auto& c : cases) {
        RPCClient client(std::make_unique<ScriptedTransport>(Script{c.answer}),
                         std::make_unique<RpcSecNtlm>(NtlmIdentity{.user = "ann"}));
        EXPECT_EQ(failureOf([&] { client.bindEndPoint("SAMR"); }), c.status) << toHex(c.answer);
    }
}

TEST(RpcSec, TestsSizesBeforeItDecrypts) {
    const std::string token(56, 't'), stub(8, 's');
    for (const std::string& pdu :
         {response(stub), with(response(stub), 10, 56),
          with(response(std::string(63, 's')), 10, 56),
          withVerifier(response(stub), "4406000001000000", token.substr(25)),
          withVerifier(response(stub), "4406090001000000", token)}) {
        auto provider = std::make_unique<RpcSecChannel>("CORP", "HOST1", Shredder(16, 'k'));
        EXPECT_THAT(
            [&] { boundClient({pdu}, std::move(provider)).transaction(0, ""); },
            testing::ThrowsMessage<RPCException>(testing::StartsWith("Bad Authentication")));
    }
}

TEST(SAM, AReplyWithoutStatusIsNoSuccess) {
    EXPECT_THROW(
        boundClient<SAM>({response("")}).changePasswordUser("dc1", passwordChange("ann", "a", "b")),
        RPCException);
}

TEST(NetLogon, HasNoChannelWithAServerThatProvesNothing) {
    const struct {
        const char* reply;
        uint32_t status;
    } cases[] = {
        {"1111111111111111"
         "ffffff01"
         "00000000"
         "00000000",
         ntstatus::ACCESS_DENIED},
        {"0000000000000000"
         "ffffff01"
         "00000000"
         "220000c0",
         ntstatus::TRUSTED_RELATIONSHIP_FAILURE},
        {"0000000000000000"
         "ffffff00"
         "00000000"
         "220000c0",
         ntstatus::NOT_SUPPORTED},
    };
    for (const auto& c : cases) {
        auto client = boundClient<NetLogon>(
            {response("8 bytes!" + std::string(4, '\0')), response(hexToBytes(c.reply), 2)});
        EXPECT_EQ(failureOf([&] { client.logon("dc1", "HOST1", std::string(16, 'k'), 0); }),
                  c.status);
    }
}

// With four more bytes of padding, a refusal seems to end with its ExtraFlags, which are 0.
TEST(NetLogon, TakesNoShortenedRefusalForAConfirmation) {
    EXPECT_THROW(readGenericValidation(hexToBytes("05000000"
                                                  "00000000"
                                                  "01000000"
                                                  "00000000"),
                                       LogonCall::samLogonEx, "Kerberos"),
                 RPCException);
}

// Samba's controller lacks this call; its NDR library has packed the reply.
TEST(NetLogon, ReadsTrusts) {
    const auto [status, trusts] =
        boundClient<NetLogon>(
            {response(hexToBytes(
                "0200000000000200020000000400020008000200220000000000000002000000080000000c00020000"
                "0000000000000000000000000000001000020000000000000000000000000001000000000000000000"
                "0000000000000000000000000000000000000600000000000000060000004f00540048004500520000"
                "000b000000000000000b0000006f0074006800650072002e0074006500730074000000000004000000"
                "0104000000000005150000000100000002000000030000000400000000000000040000004f004c0044"
                "00000000000000"))})
            .getDomainTrusts("dc1");
    ASSERT_EQ(trusts.size(), 2u);
    EXPECT_EQ(trusts[0].dn(), "other.test");
    EXPECT_EQ(trusts[0].sid().toMSString(), "S-1-5-21-1-2-3");
    EXPECT_EQ(trusts[0][PN::AD_TRUSTATTRIBUTES], ADAttribute(8));
    EXPECT_EQ(trusts[1][PN::AD_FLATNAME], ADAttribute("OLD"));
}

}  // namespace
}  // namespace zorv
