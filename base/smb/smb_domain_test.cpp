/*
 * Runs the SMB client against a Samba domain controller, with the suite repeated for four server
 * configurations: SMB1, SMB 2.0.2, the server's defaults and required encryption. The server is
 * restarted with the options of a configuration before its tests, and a test begins with an
 * emptied shared folder. That folder is also a local directory, so files can be prepared or
 * checked without the client. Where a test needs unusual answers, a relay in the path records,
 * splits or rewrites messages.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "base/binding/test_relay.h"
#include "base/foundation/files.h"
#include "base/foundation/hex.h"
#include "base/foundation/properties.h"
#include "base/gss/ntlmssp.h"
#include "base/smb/smb_errors.h"
#include "base/smb/smb_search.h"
#include "base/smb/test_messages.h"
#include "base/smb/test_smb_server.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// A DCE/RPC bind to NETLOGON.
const std::string BIND = hexToBytes(
    "05000b03100000004800000001000000b810b810000000000100000000000100"
    "785634123412cdabef0001234567cffb01000000045d888aeb1cc9119fe808002b10486002000000");

// The size is checked first, so that the reads at offsets 2 and 8 stay inside the answer. Byte 2
// is the DCE/RPC packet type, 12 for a bind ack, and offset 8 holds the fragment's length, so an
// answer without its tail fails.
bool isWholeBindAck(const std::string& answer) {
    return answer.size() > 24 && answer[2] == 12 && readUint16LE(&answer[8]) == answer.size();
}

std::string randomBytes(size_t size) {
    std::mt19937 random(1);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

using File = std::unique_ptr<FILE, int (*)(FILE*)>;
File openLocal(const char* path, const char* mode) { return {fopen(path, mode), fclose}; }

void upload(SMBClient& client, const std::string& path, const std::string& content,
            ConvertCRLF convert = ConvertCRLF::no) {
    writeFile("/tmp/local", content);
    client.putRemoteFile(path, openLocal("/tmp/local", "r").get(), convert);
}

std::string download(SMBClient& client, const std::string& path,
                     ConvertCRLF convert = ConvertCRLF::no) {
    // The temporary File lives until the end of this statement, so buffered data is flushed and
    // the file closed before the next line reads it back.
    client.getRemoteFile(path, openLocal("/tmp/local", "w").get(), convert);
    return readFile("/tmp/local");
}

std::multiset<std::string> list(SMBClient& client, const std::string& directory,
                                const std::string& pattern = "") {
    // A multiset keeps duplicates, so an entry that two batches both return makes a comparison
    // fail.
    std::multiset<std::string> names;
    SMBSrchList search(client, directory, pattern);
    while (const auto entry = search.next()) names.insert(entry->fileName);
    return names;
}

std::string smbclient(const std::string& commands) {
    return outputOf(
        "LC_ALL=C.UTF-8 smbclient //dc1.corp.test/files -U CORP/Administrator%$DOMAIN_PASSWORD "
        "--use-kerberos=off -c '" +
        commands + "' 2>&1");
}

// Each has the server's options, and how a protected message begins and where its signature stands.
struct Smb1 {
    // So small that the ticket goes in pieces.
    static constexpr auto OPTIONS = "server min protocol = NT1\nmax xmit = 1200";
    static constexpr char MARK = '\xff';
    static constexpr size_t SIGNATURE_AT = 14;
};
struct Smb202 {
    static constexpr auto OPTIONS = "server max protocol = SMB2_02";
    static constexpr char MARK = '\xfe';
    static constexpr size_t SIGNATURE_AT = 48;
};
struct Smb3 : Smb202 {
    static constexpr auto OPTIONS = "";
};
struct Smb3Encrypted {
    static constexpr auto OPTIONS = "server smb encrypt = required";
    static constexpr char MARK = '\xfd';
    static constexpr size_t SIGNATURE_AT = 4;
};

// The relay's messages begin with the four bytes of their frame.
constexpr size_t FRAME = 4;

// What the message would look like if its sender didn't sign. Of an encrypted one only an
// attacker's guess is left: success, for the request that follows tree connect and open.
std::string withoutProtection(std::string message) {
    if (message[FRAME] == Smb3Encrypted::MARK)
        return framed(hexToBytes("fe534d42400000000000000008000100010000000000000004") +
                      std::string(39, '\0') + hexToBytes("11005000010000000000000000000000ff"));
    const bool isSmb1 = message[FRAME] == Smb1::MARK;
    // Clears the flag that says the message is signed, in the low byte of the little-endian flags,
    // and leaves the signature's bytes in place. In SMB2, flags of 0x09 become 0x01.
    message[FRAME + (isSmb1 ? 10 : 16)] &= static_cast<char>(isSmb1 ? ~4 : ~8);
    return message;
}

template <class Dialect>
class SmbInDomain : public testing::Test {
protected:
    static constexpr bool IS_SMB1 = std::is_same_v<Dialect, Smb1>;

    static void SetUpTestSuite() {
        logOnAdministrator();
        restartDc1(Dialect::OPTIONS);
        // The SMB1 options only lower the server's minimum, so this property is what holds the
        // client to SMB1. For the other three, the server's options decide.
        Props().setProperty("smb.negotiate.smb2", IS_SMB1 ? "no" : "yes");
    }
    void SetUp() override { outputOf("rm -rf " + SHARED_FOLDER + "/*"); }
};
using Dialects = testing::Types<Smb1, Smb202, Smb3, Smb3Encrypted>;
TYPED_TEST_SUITE(SmbInDomain, Dialects);

TYPED_TEST(SmbInDomain, TalksThroughPipes) {
    Relay relay("10.77.0.1", 445);
    SMBClient client(shareOfDc1("IPC$"));
    const auto pipe = [&] { return client.openPipe("\\NetLogon"); };
    EXPECT_TRUE(isWholeBindAck(client.transaction(pipe(), BIND)));
    // Drops the recorded logon, whose messages are not encrypted, so that the traffic checked
    // below begins with a message of the second exchange.
    relay.takeTraffic();
    relay.split(7);
    // The rest of the answer has to be read.
    EXPECT_TRUE(isWholeBindAck(client.transaction(pipe(), BIND, 20)));
    const std::string traffic = relay.takeTraffic();
    EXPECT_EQ(traffic[FRAME], TypeParam::MARK);
    // BIND has 72 bytes, and its last 20 are sought in the traffic. With encryption both sides
    // must be true, without it both false.
    EXPECT_EQ(traffic.find(BIND.substr(52)) == traffic.npos,
              TypeParam::MARK == Smb3Encrypted::MARK);

    SmbFH written = pipe();
    client.write(written, 0, BIND);
    // Reads less than the whole message: the remainder has to stay in the pipe for readMessage,
    // and the two parts must join without a gap.
    const std::string head = client.read(written, 0, 20);
    EXPECT_EQ(head.size(), 20u);
    EXPECT_TRUE(isWholeBindAck(head + client.readMessage(written)));

    // The answers that nobody waits for are not taken for those of later requests.
    const SmbFH first = pipe(), second = pipe();
    SmbTree& tree = client.getTree();
    for (const SmbFH* each : {&first, &second})
        tree.send(tree.packet().buildWrite(each->id(), 0, BIND));
    for (const SmbFH* each : {&first, &second})
        EXPECT_TRUE(isWholeBindAck(client.readMessage(*each)));

    EXPECT_EQ(failureOf([&] { client.openPipe("\\nosuchpipe"); }), ntstatus::OBJECT_NAME_NOT_FOUND);
    // The server gives the old file's id to the next file.
    client.disconnect();
    const SmbFH next = pipe();
    // The connection is up again, but this handle belongs to its earlier generation. The write has
    // to fail, and the close must send nothing, or it would close the pipe that now has the same
    // id, which the last transaction would notice.
    EXPECT_EQ(failureOf([&] { client.write(written, 0, BIND); }), ntstatus::INVALID_HANDLE);
    written.close();
    EXPECT_TRUE(isWholeBindAck(client.transaction(next, BIND)));
}

TYPED_TEST(SmbInDomain, WaitsAfterAnInterimAnswer) {
    if (TestFixture::IS_SMB1) return;
    Relay relay("10.77.0.1", 445);
    SMBClient client(shareOfDc1("IPC$"));
    const SmbFH pipe = client.openPipe("\\NetLogon");
    // The pipe's other end is a process of its own, which answers only after the file server has.
    const std::string signal = getenv("ON_DC1") + std::string(" pkill -x samba -");
    outputOf(signal + "STOP");
    std::atomic<int> answers = 0;
    relay.rewriteMessages([&](const std::string& message) {
        // The first answer to pass must be the interim one, and the stopped process goes on only
        // now. The real answer is then the second, as the count below confirms.
        if (++answers == 1) outputOf(signal + "CONT");
        return message;
    });
    EXPECT_TRUE(isWholeBindAck(client.transaction(pipe, BIND)));
    EXPECT_EQ(answers, 2);
    // The rewriter refers to `answers`, which is destroyed before the pipe and the client. Their
    // closing can still send messages through the relay, so the rewriter has to go first.
    relay.rewriteMessages({});
}

TYPED_TEST(SmbInDomain, PassesOnAnNtlmLogon) {
    const auto logOn = [](const char* password) {
        // NtlmSSP computes the messages, and the session merely carries them: the negotiate
        // message goes out, the server's challenge comes back, and the answer to it decides.
        NtlmSSP ntlm({"CORP", "HOST1", "Administrator", Shredder(password)});
        SmbUser session(shareOfDc1(""));
        const auto [status, challenge] = session.ntlmNegotiate(ntlm.genNegotiate());
        EXPECT_EQ(status, ntstatus::MORE_PROCESSING_REQUIRED);
        return session.ntlmAuthenticate(ntlm.answerChallenge(challenge));
    };
    EXPECT_EQ(logOn(getenv("DOMAIN_PASSWORD")), 0u);
    EXPECT_EQ(logOn("wrong"), ntstatus::LOGON_FAILURE);

    // A server with a guest account reports success for unknown users, and sets a flag.
    Relay relay("10.77.0.1", 445);
    relay.rewriteMessages([](std::string message) {
        constexpr bool IS_SMB1 = TestFixture::IS_SMB1;
        // The command is at offset 4 of an SMB1 header, where 0x73 is session setup, and at offset
        // 12 of an SMB2 header, where it is 1.
        const bool isSessionSetup = IS_SMB1 ? message[FRAME + 4] == 0x73 : message[FRAME + 12] == 1;
        // The flags follow the header and a few fixed fields: 32 + 5 = 37 in SMB1 and 64 + 2 = 66
        // in SMB2. Bit 1 means guest in both, and the client has to refuse the logon although the
        // password is right.
        if (isSessionSetup) message[FRAME + (IS_SMB1 ? 37 : 66)] |= 1;
        return message;
    });
    EXPECT_EQ(logOn(getenv("DOMAIN_PASSWORD")), ntstatus::LOGON_FAILURE);
}

TYPED_TEST(SmbInDomain, SeesTheSameFilesAsSmbclient) {
    const std::string content = randomBytes(200'000);
    SMBClient client(shareOfDc1("files"));
    // The emoji below takes four bytes in UTF-8 and two units in UTF-16. Paths with and without a
    // leading backslash have to mean the same file.
    client.makeDirectory("\\Łódź");
    upload(client, "Łódź\\up", "what is replaced");
    upload(client, "Łódź\\up", content);
    client.renameFile("Łódź\\up", "\\Łódź\\größe 😀");
    smbclient("cd Łódź; get \"größe 😀\" /tmp/copy; put /tmp/copy 日本語");
    EXPECT_TRUE(readFile("/tmp/copy") == content);
    EXPECT_TRUE(download(client, "Łódź\\日本語") == content);
    EXPECT_THAT(list(client, "Łódź"),
                testing::UnorderedElementsAre(".", "..", "größe 😀", "日本語"));

    EXPECT_THROW(client.renameFile("Łódź\\日本語", "Łódź\\größe 😀"), SMBException);
    EXPECT_THROW(client.removeDirectory("Łódź"), SMBException);
    EXPECT_THROW(client.deleteFile("Łódź"), SMBException);
    // These two fail on the local side, hence the other exception type. Writes to /dev/full fail
    // for lack of space, and a directory can be opened for reading but not read.
    EXPECT_THROW(client.getRemoteFile("Łódź\\日本語", openLocal("/dev/full", "w").get()),
                 SMBClientException);
    EXPECT_THROW(client.putRemoteFile("Łódź\\日本語", openLocal("/tmp", "r").get()),
                 SMBClientException);
    client.deleteFile("Łódź\\日本語");
    client.deleteFile("Łódź\\größe 😀");
    EXPECT_THAT(smbclient("ls"), HasSubstr("Łódź"));
    client.removeDirectory("Łódź");
    EXPECT_THAT(smbclient("ls"), testing::Not(HasSubstr("Łódź")));

    // Uploading turns \n into \r\n and leaves a lone \r alone, while downloading drops both \r
    // here. The conversion is thus no exact round trip: a\nb\rc comes back as a\nbc.
    upload(client, "text", "a\nb\rc", ConvertCRLF::yes);
    EXPECT_EQ(download(client, "text"), "a\r\nb\rc");
    EXPECT_EQ(download(client, "text", ConvertCRLF::yes), "a\nbc");
    upload(client, "text", "");
    EXPECT_EQ(download(client, "text"), "");
}

TYPED_TEST(SmbInDomain, Prints) {
    // The spooler is slow to start, and the later dialects print as 2.0.2 does.
    if (!TestFixture::IS_SMB1 && !std::is_same_v<TypeParam, Smb202>) return;
    awaitSpoolerOfDc1();
    SMBClient client(shareOfDc1("printer"));
    SmbFH job = client.openPrintFile("letter");
    client.write(job, 0, "Dear reader");
    // Closing here, not in the destructor, ends the job before the check and lets an error of the
    // server reach the test.
    job.close();
    EXPECT_EQ(readFile(SHARED_FOLDER + "/printed"), "Dear reader");
}

TYPED_TEST(SmbInDomain, ListsInSeveralBatches) {
    std::multiset<std::string> names;
    for (int number = 0; number < 300; ++number)
        writeFile(SHARED_FOLDER + "/" + *names.insert("entrée " + std::to_string(number)), "",
                  0644);
    SMBClient client(shareOfDc1("files"));
    EXPECT_EQ(list(client, "", "entr*"), names);
    // A pattern without a match gives an empty result, whereas a missing directory is an error.
    EXPECT_THAT(list(client, "", "none*"), testing::IsEmpty());
    EXPECT_THROW(list(client, "nowhere"), SMBException);
}

TYPED_TEST(SmbInDomain, ReadsAndSetsInformation) {
    // FAR is 5 GiB, so an offset or size that is cut to 32 bits shows up. YEAR_2020 counts steps
    // of 100 ns since 1601: 13,222,310,400 seconds times 10,000,000.
    constexpr uint64_t FAR = 5ULL << 30, YEAR_2020 = 132'223'104'000'000'000;
    SMBClient client(shareOfDc1("files"));
    SmbFH file = client.openFile("sparse", {.disposition = smb::FILE_CREATE,
                                            .desiredAccess = smb::FILE_READ_WRITE | smb::DELETE});
    client.write(file, FAR, "end");
    // The file ends at FAR + 3, so of 10 bytes asked for at FAR + 1 two come back, and a read at
    // the end itself gives an empty result rather than an error.
    EXPECT_EQ(client.read(file, FAR + 1, 10), "nd");
    EXPECT_EQ(client.read(file, FAR + 3, 10), "");
    for (const InfoLevel level : {InfoLevel::standard, InfoLevel::all, InfoLevel::stream})
        EXPECT_EQ(client.queryFileInfo(file, level).endOfFile, FAR + 3);
    EXPECT_EQ(client.queryFileInfo(file, InfoLevel::all).fileName, "\\sparse");
    EXPECT_TRUE(client.queryFileInfo(file, InfoLevel::access).accessFlags & smb::DELETE);
    FileInfo newName(InfoLevel::rename);
    newName.fileName = "x";
    newName.populated = FileInfo::FILE_NAME;
    client.setFileInfo(file, newName);
    file.close();

    // The other times stay 0, which tells the server to leave them as they are.
    FileInfo times(InfoLevel::basic);
    times.lastWriteTime = YEAR_2020;
    client.setPathInfo("x", times);
    EXPECT_EQ(client.queryPathInfo("x", InfoLevel::basic).lastWriteTime, YEAR_2020);
    EXPECT_EQ(SMBSrchList(client, "", "x").next()->endOfFile, FAR + 3);
}

TYPED_TEST(SmbInDomain, EndsTheConnectionAtAnAnswerThatCannotBeTrusted) {
    const std::string content = randomBytes(150'000);
    writeFile(SHARED_FOLDER + "/file", content, 0644);
    const auto flip = [](std::string message, size_t offset) {
        message[offset] ^= 1;
        return message;
    };
    // Shortening keeps 40 bytes under a new frame whose length is right, so the client can judge
    // the message at once. A cut message still promises its full length, so the client waits for
    // the rest, as it does for a dropped one: those two end by the deadline.
    const struct {
        const char* name;
        Relay::Rewrite rewrite;
        // Otherwise the client sees at once that something is wrong.
        bool mustTimeOut = false;
    } faults[] = {
        {"stripped", withoutProtection},
        {"signature spoiled", [&](auto m) { return flip(m, FRAME + TypeParam::SIGNATURE_AT); }},
        {"data spoiled", [&](auto m) { return flip(m, m.size() - 1); }},
        {"repeated", [](auto m) { return m + m; }},
        {"shortened", [](auto m) { return framed(m.substr(FRAME, 40)); }},
        {"not framed", [&](auto m) { return flip(m, 0); }},
        {"cut", [](auto m) { return m.substr(0, m.size() / 2); }, true},
        {"dropped", [](auto) { return ""; }, true},
    };
    Relay relay("10.77.0.1", 445);
    for (const auto& fault : faults) {
        SCOPED_TRACE(fault.name);
        SMBClient client(shareOfDc1("files"));
        const SmbFH file = client.openFile("file", {.desiredAccess = smb::FILE_READ_DATA});
        // exchange returns the old value, so the first long answer is damaged and later ones pass.
        // A short one returns before that and does not use up the turn.
        relay.rewriteMessages([&, isDone = false](const std::string& message) mutable {
            // An interim answer is short, and not signed.
            if (message.size() < 500 || std::exchange(isDone, true)) return message;
            return fault.rewrite(message);
        });
        if (fault.mustTimeOut) client.setDeadline(Deadline::after(200ms));
        const uint32_t code = failureOf([&] { client.read(file, 0, content.size()); });
        EXPECT_NE(code, 0u);
        EXPECT_EQ(code == ETIME, fault.mustTimeOut) << code;

        // Takes away the fault and the deadline, so that the failures below come from the state of
        // the connection and not from a new fault.
        relay.rewriteMessages({});
        client.setDeadline(Deadline::never());
        EXPECT_EQ(failureOf([&] { client.read(file, 0, 1); }), ntstatus::CONNECTION_ABORTED);
        EXPECT_EQ(failureOf([&] { client.connect(); }), ntstatus::CONNECTION_ABORTED);
    }
}

// The answer that completes the logon is the first that is signed, and none is encrypted before it.
TYPED_TEST(SmbInDomain, TakesNoSessionWithoutSignatures) {
    Relay relay("10.77.0.1", 445);
    relay.rewriteMessages(withoutProtection);
    EXPECT_EQ(failureOf([] { SMBClient(shareOfDc1("IPC$")).connect(); }), SMB_BAD_SIGNATURE);

    relay.rewriteMessages([](std::string negotiated) {
        // Zeroes the security mode, in which the server offers signing: it stands at 32 + 3 = 35
        // in SMB1 and at 64 + 2 = 66 in SMB2. The client has to give up at the negotiation, so
        // later messages need no case of their own.
        negotiated[FRAME + (TestFixture::IS_SMB1 ? 35 : 66)] = 0;
        return negotiated;
    });
    EXPECT_EQ(failureOf([] { SMBClient(shareOfDc1("IPC$")).connect(); }), SMB_NO_SIGNING);
}

TYPED_TEST(SmbInDomain, EncryptsForAShareThatAsksForIt) {
    // This server does not require encryption as a whole, so the share's demand, which comes with
    // the answer to tree connect, has to switch it on.
    if (!std::is_same_v<TypeParam, Smb3>) return;
    Relay relay("10.77.0.1", 445);
    SMBClient client(shareOfDc1("secret"));
    upload(client, "file", "confidential");
    EXPECT_EQ(download(client, "file"), "confidential");
    EXPECT_THAT(relay.takeTraffic(), testing::Not(HasSubstr("confidential")));
}

TYPED_TEST(SmbInDomain, HasLinksAndSecurityDescriptorsInSmb1Only) {
    constexpr uint32_t DACL = 4;
    SMBClient client(shareOfDc1("files"));
    constexpr uint32_t WRITE_DAC = 0x40000;
    const SmbFH file = client.openFile("file", {.disposition = smb::FILE_CREATE,
                                                .desiredAccess = smb::FILE_READ_WRITE | WRITE_DAC});
    if (!TestFixture::IS_SMB1) {
        EXPECT_EQ(failureOf([&] { client.ntTransGetSecDesc(file, DACL); }), SMB_WRONG_DIALECT);
        EXPECT_EQ(failureOf([&] { client.createLink("link", "file"); }), SMB_WRONG_DIALECT);
        return;
    }
    // More than the first request has room for.
    ACList rules;
    // An entry takes 36 bytes, 8 for its head and mask and 28 for a SID with five sub-authorities,
    // so the 20 make 720.
    for (int rid = 0; rid < 20; ++rid)
        rules.addEntry(
            {.mask = 1, .sid = SID::fromMSString("S-1-5-21-1-2-3-" + std::to_string(rid))});
    SecurityDescriptor descriptor;
    descriptor.setDacl(rules);
    client.ntTransSetSecDesc(file, descriptor);
    EXPECT_EQ(client.ntTransGetSecDesc(file, DACL).getDacl()->entries(), rules.entries());
}

// Samba has the UNIX levels only for clients that have asked for POSIX paths. That request,
// SET_FS_INFORMATION, has the form of one that sets a file's size.
void askForPosixPaths(SMBClient& client) {
    // The setup word follows the header, the word count and 14 parameter words: 32 + 1 + 28 = 61.
    constexpr size_t FIRST_SETUP_WORD_AT = 61;
    constexpr uint16_t SET_FS_INFORMATION = 4;
    // The low 32 bits hold the version and the capabilities begin at bit 32, so 0x10 there asks
    // for POSIX paths.
    constexpr uint64_t VERSION_1_WITH_POSIX_PATHS = 0x10'0000'0001;
    FileInfo wishes(InfoLevel::unixBasic);
    wishes.endOfFile = VERSION_1_WITH_POSIX_PATHS;
    NetBuf request = client.getTree().packet().buildSetFileInfo({}, wishes);
    request.putUint16At(SET_FS_INFORMATION, FIRST_SETUP_WORD_AT);
    client.getTree().pktExchange(std::move(request));
}

TYPED_TEST(SmbInDomain, HasTheUnixLevelsInSmb1) {
    if (!TestFixture::IS_SMB1) return;
    const std::string local = SHARED_FOLDER + "/file";
    writeFile(local, "kept", 0644);
    outputOf("chown 12:34 " + local);
    SMBClient client(shareOfDc1("files"));
    askForPosixPaths(client);
    EXPECT_THROW(client.createLink("file", "elsewhere"), SMBException);
    client.createLink("soft", "file");
    EXPECT_EQ(client.readLink("soft"), "file");
    client.createLink("\\hard", "file", InfoLevel::unixHardLink);
    EXPECT_EQ(client.queryPathInfo("file", InfoLevel::unixBasic).numberOfLinks, 2u);

    // What a request does not mention stays as it is.
    FileInfo permissions(InfoLevel::unixBasic), owner(InfoLevel::unixBasic);
    permissions.setPermissions(0640);
    client.setPathInfo("file", permissions);
    EXPECT_EQ(outputOf("stat --printf '%a %u:%g %s' " + local), "640 12:34 4");
    owner.uid = 56;
    client.setPathInfo("file", owner);
    EXPECT_EQ(outputOf("stat --printf '%a %u:%g %s' " + local), "640 56:34 4");

    // In POSIX paths, the backslash before the pattern is a letter of the name.
    SMBSrchList search(client, "", "*", SMBSrchList::ALL_ATTRIBUTES, InfoLevel::unixDirectory);
    // The search matches just names that begin with a backslash, so file and soft are missing from
    // the result. The hard link shows 56 because it shares its owner with file, which was changed
    // above.
    std::map<std::string, uint64_t> owners;
    while (const auto entry = search.next()) owners[entry->fileName] = entry->uid;
    EXPECT_THAT(owners, testing::ElementsAre(testing::Pair("\\hard", 56)));
}

}  // namespace
}  // namespace zorv
