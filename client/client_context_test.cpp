// A client of the agent daemon from its configuration to its log, against a daemon in a process of
// its own.

#include "client/client_context.h"

#include <fcntl.h>
#include <gmock/gmock.h>

#include "client/clog.h"
#include "client/daemon_process.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

void writeFile(const std::string& path, const std::string& text) {
    mkdir("/etc/velmorix", 0755);
    std::ofstream(path) << text;
}

void init(ClientContext& context, std::string_view destination = "syslog") {
    InitClientContext(context, nullptr, "test.destination", destination, "test.log.level", "INFO");
}

TEST(ClientContext, HasDefaults) {
    unlink("/etc/velmorix/velmorix.conf");
    ClientContext context;
    init(context);
    EXPECT_EQ(context.socketPath, DaemonProcess::SOCKET);
    EXPECT_EQ(context.connectTimeout, 5s);
    EXPECT_EQ(context.commTimeout, 300s);
    EXPECT_EQ(context.signSetting, SKEIN2_MSG_SIGNING_DISABLED);
    EXPECT_EQ(context.programName, "client_client_c") << "the kernel keeps 15 characters";
    EXPECT_EQ(ClientGetPropertyInt(context, "none", 7), 7);
    EXPECT_TRUE(ClientIsStringInPropertyList(context, "none", "b", "a, b", false));
    EXPECT_FALSE(OpenSKEIN2Session(context));
    EXPECT_TRUE(IsSKEIN2SessionClosed(context));
}

TEST(ClientContext, AsksTheDaemonAsConfigured) {
    writeFile("/etc/velmorix/velmorix.conf",
              "quorad.clients.socket2: $place/daemon2\nplace: /var/velmorix\n"
              "skein.timeout: 100y\nskein.connect.timeout = 2m\n"
              "skein2.message.signing: Required\ntest: debug\n");
    const DaemonProcess daemon({"--sign", "allowed"});
    ClientContext context;
    init(context);
    EXPECT_EQ(context.connectTimeout, 2min);
    EXPECT_EQ(context.commTimeout, 300s) << "too long";
    StartSkein2Logging(context);
    ASSERT_TRUE(OpenSKEIN2Session(context));
    EXPECT_FALSE(IsSKEIN2SessionClosed(context));

    MsgStatus status;
    SessionStatus sent;
    const MsgHandle request = MsgNew(quorad::ZoneRefreshObject, context.msgDefs, status);
    MsgWriteInt32(request, 0);
    MsgWriteString(request, "root");
    MsgWriteUInt32(request, 3);
    MsgComplete(request);
    const MsgHandle reply = SessionSend(context.session, request, Deadline::after(10s), sent);
    EXPECT_EQ(sent, SESSION_SUCCESS);
    EXPECT_EQ(Msg2String(reply), "ZoneRefreshObject[0,ss()]");
    EXPECT_THAT(daemon.requests(),
                ElementsAre(AllOf(StartsWith("ControlLog2["),
                                  HasSubstr("Illegal value for property skein.timeout: -1 -- value "
                                            "must be non-negative. Using 300")),
                            "ZoneRefreshObject[0,\"root\",u3]"));
}

TEST(ClientContext, LogsWhatItReadsAndGivesNoDefaultAfterAFailure) {
    writeFile("/etc/velmorix/velmorix.conf", "test: trace\na.ids: 1-3\na.bad: file:/tmp/none\n");
    writeFile("/tmp/client.log", "");
    {
        ClientContext context;
        init(context, "file /tmp/client.log");
        ClientSetProperty(context, "age", "2m");
        EXPECT_EQ(ClientGetPropertyTime(context, "age", 's', 7), 120);
        EXPECT_TRUE(ClientIsIntegerInPropertyList(context, "a.ids", 2, ""));
        EXPECT_THAT(ClientPropertyIterator(context, "a."), ElementsAre("a.bad", "a.ids"));
        EXPECT_EQ(ClientGetProperty(context, "none", "default"), "default");

        EXPECT_EQ(ClientGetProperty(context, "a.bad", "default"), std::nullopt);
        EXPECT_EQ(ClientGetPropertyInt(context, "a.bad", 7), 0);
        EXPECT_FALSE(ClientGetPropertyBool(context, "a.bad", true));
        EXPECT_THAT(ClientGetValueList(context, "a.bad"), ElementsAre());
    }
    for (const char* record : {"TRACE: GetProperty('none', \"default\") => 0, \"default\"",
                               "TRACE: PropertyNext() => 'a.ids'",
                               "ERROR: Failed to read property 'a.bad' from file "
                               "'/etc/velmorix/velmorix.conf': file does not exist"})
        EXPECT_THAT(linesOf("/tmp/client.log"), Contains(EndsWith(record)));
}

TEST(LogBuffer, ReconnectsToARestartedDaemon) {
    unlink("/etc/velmorix/velmorix.conf");
    DaemonProcess daemon;
    ClientContext context;
    init(context);
    StartSkein2Logging(context);
    LogBufferWrite(context.log, CLOG_LEVEL_INFO, "before");
    daemon.stop();
    const DaemonProcess restarted;
    EXPECT_EQ(LogBufferReconnect(context.log), SESSION_SUCCESS);
    LogBufferWrite(context.log, CLOG_LEVEL_INFO, "afterwards");
    EXPECT_THAT(restarted.requests(), ElementsAre(HasSubstr("afterwards")));
}

TEST(LogBuffer, CollectsUntilItStarts) {
    const DaemonProcess daemon;
    ClientContext context;
    unlink("/etc/velmorix/velmorix.conf");
    init(context);
    LogBufferWrite(context.log, CLOG_LEVEL_INFO, "first %d", 1);
    LogBufferWrite2(context.log, CLOG_LEVEL_ERROR, "unit", 12, "function", "second");
    LogBufferWrite(context.log, CLOG_LEVEL_DEBUG, "not of interest");
    EXPECT_THAT(daemon.requests(), ElementsAre());
    StartSkein2Logging(context);
    LogBufferWrite(context.log, CLOG_LEVEL_INFO, "third");
    const std::string program = "u[0-9]+,\"client_client_c\"," + std::to_string(getpid()) + ",";
    const std::string end = ",u0,STRING:0,0,0,STRING:0,0,STRING:0,STRING:0.";
    EXPECT_THAT(
        daemon.requests(),
        ElementsAre(
            MatchesRegex("ControlLog2." + program + "2,STRING:0,0,STRING:0,\"first 1\"," + program +
                         "4,\"unit\",12,\"function\",\"second\"" + end),
            MatchesRegex("ControlLog2." + program + "2,STRING:0,0,STRING:0,\"third\"" + end)));
}

TEST(LogBuffer, WritesElsewhereWithoutTheDaemon) {
    const char path[] = "/tmp/client.log";
    writeFile(path, "");
    DaemonProcess daemon;
    {
        ClientContext context;
        init(context, std::string("file ") + path);
        StartSkein2Logging(context);
        LogBufferWrite(context.log, CLOG_LEVEL_INFO, "to the daemon");
        daemon.stop();
        LogBufferWrite(context.log, CLOG_LEVEL_INFO, "while it is away");
        const DaemonProcess again;
        LogBufferWrite(context.log, CLOG_LEVEL_INFO, "afterwards");
        EXPECT_THAT(again.requests(), ElementsAre()) << "one log after the other";
    }
    {
        ClientContext context;
        init(context, std::string("file ") + path);
        LogBufferWrite(context.log, CLOG_LEVEL_ERROR, "never started");
    }
    const std::string prefix = "[A-Z][a-z][a-z] [0-9][0-9] [0-9:]+ client_client_c.[0-9]+. ";
    EXPECT_THAT(linesOf(path),
                ElementsAre(MatchesRegex(prefix + "INFO: while it is away"),
                            MatchesRegex(prefix + "WARNING: Failed to send log message: Socket .*"),
                            MatchesRegex(prefix + "INFO: afterwards"),
                            MatchesRegex(prefix + "ERROR: never started")));
}

TEST(LogBuffer, HoldsUpNobodyBeyondTheDeadline) {
    const DaemonProcess daemon({"--silent"});
    ClientContext context;
    context.deadline = Deadline::after(200ms);
    init(context);
    const auto start = std::chrono::steady_clock::now();
    StartSkein2Logging(context);
    for (int i = 0; i < 10; ++i) LogBufferWrite(context.log, CLOG_LEVEL_INFO, "record %d", i);
    EXPECT_FALSE(OpenSKEIN2Session(context));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST(Log, WritesToFilesThatExist) {
    CLogStatus status;
    unlink("/tmp/none.log");
    EXPECT_FALSE(OpenFileLog("test", "/tmp/none.log", status));
    EXPECT_EQ(status, CLOG_SYSTEM_ERROR);
    EXPECT_NE(access("/tmp/none.log", F_OK), 0);
    EXPECT_FALSE(OpenFileLog("test", "tmp/none.log", status));
    EXPECT_EQ(status, CLOG_NOT_ABSOLUTE);

    writeFile("/tmp/test.log", "before\n");
    const CLogHandle log = OpenFileLog("test", "/tmp/test.log", status);
    ASSERT_TRUE(log);
    EXPECT_EQ(CLogSetLevel(log, CLOG_LEVEL_WARNING), CLOG_LEVEL_INFO);
    EXPECT_EQ(CLogSetLevel(log, static_cast<CLogLevel>(9)), CLOG_LEVEL_WARNING);
    CLogWrite(log, CLOG_LEVEL_INFO, "too low");
    const std::string text(5000, 'x');
    CLogWrite(log, CLOG_LEVEL_ERROR, "%s", text.c_str());
    CLogWrite(log, static_cast<CLogLevel>(7), "odd");
    EXPECT_THAT(linesOf("/tmp/test.log"),
                ElementsAre("before", EndsWith(" ERROR: " + text), EndsWith(" INFO: odd")));
}

}  // namespace
