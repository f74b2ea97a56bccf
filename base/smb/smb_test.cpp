// What needs no real server.

#include <gmock/gmock.h>

#include <thread>

#include "base/dns/test_clock.h"
#include "base/foundation/hex.h"
#include "base/foundation/properties.h"
#include "base/smb/dst_offset.h"
#include "base/smb/error_mappers.h"
#include "base/smb/smb1_packet.h"
#include "base/smb/smb3_packet.h"
#include "base/smb/smb_client.h"
#include "base/smb/smb_errors.h"
#include "base/smb/test_messages.h"
#include "base/system/test_peer.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

// The header of an SMB2 answer to NEGOTIATE.
std::string smb2Header(uint32_t status, uint32_t flags) {
    NetBuf header(Smb2Packet::buildNegotiate().data().substr(0, 64));
    header.putUint32At(status, 8);
    header.putUint32At(flags, 16);
    return std::string(header.data());
}

// Connects to a server that sends `answer` again and again, a byte each `pause`.
uint32_t connectToServerThatSays(const std::string& answer, std::chrono::milliseconds pause = {}) {
    const Descriptor listener = listenAt("127.0.0.1", 445, SOCK_STREAM);
    const std::jthread server([&] {
        const size_t step = pause.count() ? 1 : answer.size();
        for (Descriptor client; (client = Descriptor(accept(listener, nullptr, nullptr))) >= 0;)
            for (size_t at = 0; send(client, &answer[at], step, MSG_NOSIGNAL) > 0;
                 at = (at + step) % answer.size())
                std::this_thread::sleep_for(pause);
    });
    const uint32_t code = failureOf([] { SmbServer().connect("127.0.0.1"); });
    shutdown(listener, SHUT_RDWR);
    return code;
}

TEST(SmbServer, RefusesWhatIsNoAnswerToItsOffer) {
    NetBuf noDialect(Smb1Packet().buildNegotiate().data().substr(0, 32));
    noDialect.putUint8At(0x80, 9);
    const std::string reflected(Smb2Packet::buildNegotiate().data());
    EXPECT_EQ(
        connectToServerThatSays(framed(std::string(noDialect.data()) + hexToBytes("01ffff0000"))),
        SMB_WRONG_DIALECT);
    EXPECT_EQ(connectToServerThatSays(framed(reflected)), SMB_MALFORMED);
    EXPECT_EQ(connectToServerThatSays(framed("HTTP/1.1 400")), SMB_BAD_SIGNATURE);
    // An error is one also when it comes with data.
    EXPECT_EQ(connectToServerThatSays(framed(smb2Header(ntstatus::ACCESS_DENIED, 1) +
                                             hexToBytes("0900000001000000ff"))),
              ntstatus::ACCESS_DENIED);
}

TEST(SmbServer, NoServerKeepsItWaitingBeyondTheTimeout) {
    Props().setProperty("ldap.recv.timeout", "1");
    EXPECT_EQ(connectToServerThatSays(framed(std::string(100'000, 'x')), 50ms), ETIME);
    const std::string interim = framed(smb2Header(ntstatus::PENDING, 3));
    EXPECT_THAT(connectToServerThatSays(interim), testing::AnyOf(SMB_TIMED_OUT, ETIME));
    Props().deleteProperty("ldap.recv.timeout");
}

TEST(NetIF, WaitsFiveMinutesAfterAFailure) {
    ShiftedClock clock;
    const TestPeer peer(SOCK_STREAM);
    NetIF netif;
    netif.socket().setAddress(peer.address());
    NetBuf message("x");
    EXPECT_EQ(failureOf([&] { netif.fsm(NetIF::Send, &message); }), NetIF::NOT_WORKING);
    EXPECT_EQ(failureOf([&] { netif.fsm(NetIF::Connect); }), NetIF::WAITING_TO_RETRY);
    clock.advance(301s);
    netif.fsm(NetIF::Connect);
    netif.fsm(NetIF::Send, &message);
    netif.fsm(NetIF::Reset);
    EXPECT_EQ(netif.state(), NetIF::Closed);
}

TEST(SmbParams, SplitsATreePath) {
    SmbParams params;
    params.setTreePath("//dc1/IPC$");
    EXPECT_EQ(params.server, "dc1");
    EXPECT_EQ(params.getTreePath(), "\\\\dc1\\IPC$");
    params.setTreePath("\\\\dc1");
    EXPECT_EQ(failureOf([&] { params.getTreePath(); }), SMB_MISSING_PARAMETER);
    EXPECT_EQ(failureOf([&] { params.getCredCache(); }), SMB_MISSING_PARAMETER);
}

TEST(SmbPacket, FollowsNoOffsetOutOfAnAnswer) {
    SmbSearchParams search;
    const auto listing = [&](const char* body) {
        NetBuf answer(smb2Header(0, 1) + hexToBytes(body));
        return failureOf([&] { Smb2Packet().processQueryDirectory(answer, search); });
    };
    EXPECT_EQ(listing("090048000800000000000000aaaaaaaa"), 0);
    EXPECT_EQ(listing("090048000900000000000000aaaaaaaa"), SMB_BAD_LENGTH);
    EXPECT_EQ(listing("0900ffff0800000000000000aaaaaaaa"), SMB_BAD_LENGTH);
    EXPECT_EQ(listing("090048000800000002000000aaaaaaaa"), SMB_MALFORMED);
    EXPECT_EQ(listing("090048000800000040000000aaaaaaaa"), SMB_MALFORMED);
}

TEST(SmbPacket, StartsAPrintJob) {
    EXPECT_EQ(toHex(Smb1Packet().buildOpenPrintFile("a", {}).data().substr(32)),
              "020000010005000461000000");
}

TEST(SmbPacket, SetsAndReadsALink) {
    FileInfo link(InfoLevel::unixLink), read(InfoLevel::unixLink);
    link.linkTarget = "ł";
    const NetBuf request = Smb1Packet().buildSetPathInfo("a", link);
    // The subcommand; then level and path, and the target.
    EXPECT_EQ(request.getUint16At(61), 6);
    EXPECT_EQ(toHex(request.data().substr(68)),
              "01020000000061000000"
              "0000"
              "42010000");
    read.unmarshal(request.data().substr(80));
    EXPECT_EQ(read.linkTarget, "ł");
}

TEST(FileInfo, KnowsWhichFieldsItHas) {
    FileInfo basic(InfoLevel::basic);
    basic.unmarshal(std::string(36, '\1'));
    EXPECT_EQ(basic.populated, 0xF8u);
    EXPECT_THROW(basic.chkPopulated(FileInfo::END_OF_FILE), SMBClientException);
    EXPECT_EQ(failureOf([&] { basic.unmarshal(std::string(35, '\1')); }), SMB_UNEXPECTED_FORM);

    FileInfo written(InfoLevel::unixBasic), read(InfoLevel::unixBasic);
    written.mode = 0xA1FF;
    EXPECT_EQ(written.marshal().size(), 100u);
    read.unmarshal(written.marshal());
    EXPECT_EQ(read.getUnixFileType(), 2u);
    EXPECT_EQ(read.mode, 0xA1FFu);
    EXPECT_EQ(read.populated, 0x1FC00370u);
}

TEST(ErrMaps, FindsTextsAndErrnoValues) {
    const ErrMaps maps = ErrMaps::standard();
    EXPECT_EQ(maps.mapCode("SmbServerException", static_cast<int>(ntstatus::ACCESS_DENIED)),
              EACCES);
    EXPECT_EQ(maps.mapCode("NetifException", 1006), EHOSTUNREACH);
    EXPECT_EQ(maps.mapCode("NetifException", ETIMEDOUT), ETIMEDOUT);
    EXPECT_EQ(maps.mapCode("KerberosException", KRB5KRB_AP_ERR_SKEW), EACCES);
    EXPECT_EQ(maps.mapText("NetifException", ETIMEDOUT), "Connection timed out");
    EXPECT_EQ(maps.mapText("NetifException", 1003), std::nullopt);
    EXPECT_EQ(maps.mapText("KerberosException", KRB5KRB_AP_ERR_REPEAT),
              "Kerberos: Request is a replay");
    EXPECT_EQ(maps.mapCode("UnknownException", 2), std::nullopt);
}

TEST(DstOffset, ComparesWithTheSeasonOfToday) {
    constexpr time_t JANUARY = 1'579'046'400, JULY = 1'594'771'200;
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    ShiftedClock clock;
    clock.setWall(JANUARY);
    EXPECT_EQ(dstOffset(JULY), 3600);
    clock.setWall(JULY);
    EXPECT_EQ(dstOffset(JANUARY), -3600);
}

}  // namespace
}  // namespace zorv
