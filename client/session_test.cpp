// The two ends of the protocol against each other, and against peers that do it wrong.

#include "client/session.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include "client/protocol.h"
#include "client/server.h"

using namespace std::chrono_literals;
using namespace std::literals;

namespace {

const char PATH[] = "/tmp/daemon";

Deadline soon() { return Deadline::after(10s); }

// Listens at PATH and hands each connection to `serve`, one after the other.
class Daemon final {
public:
    explicit Daemon(std::function<void(int connection)> serve, int connections = 1) {
        unlink(PATH);
        sockaddr_un address{AF_UNIX, {}};
        strcpy(address.sun_path, PATH);
        m_listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        EXPECT_EQ(bind(m_listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(m_listener, 5), 0);
        m_thread = std::thread([=, this] {
            for (int i = 0; i < connections; ++i) {
                const int connection = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
                serve(connection);
                close(connection);
            }
        });
    }
    ~Daemon() {
        m_thread.join();
        close(m_listener);
    }

private:
    int m_listener;
    std::thread m_thread;
};

SessionClientHandle connectTo(SessionStatus& status, uint32_t version = 5,
                              Skein2MsgSignSetting sign = SKEIN2_MSG_SIGNING_DISABLED) {
    return SessionConnect(PATH, GetMsgTable(), soon(), sign, status, version);
}

MsgHandle request(uint16_t type, std::string_view text = "question") {
    MsgStatus status;
    MsgHandle message = MsgNew(type, GetMsgTable(), status);
    MsgWriteString(message, text);
    EXPECT_EQ(MsgComplete(message), MSG_SUCCESS);
    return message;
}

// Answers requests until the client goes, each with the text that it got.
void echo(int connection, Skein2MsgSignSetting sign = SKEIN2_MSG_SIGNING_DISABLED) {
    SessionStatus status;
    const auto session = SessionAccept(connection, connection, soon(), GetMsgTable(), sign, status);
    while (const MsgHandle question = SessionRecv(session, soon(), status)) {
        bool async;
        std::string_view text;
        ASSERT_EQ(MsgReadString(question, text), MSG_SUCCESS);
        ASSERT_EQ(MsgReadDoAsync(question, async), MSG_SUCCESS);
        if (async) continue;
        ASSERT_EQ(SessionServerSend(session, request(quorad::ControlPing, text), soon()),
                  SESSION_SUCCESS);
    }
    EXPECT_EQ(status, session ? SESSION_SOCKET_CLOSED : status);
}

std::string ask(const SessionClientHandle& session, std::string_view question) {
    SessionStatus status;
    const MsgHandle reply =
        SessionSend(session, request(quorad::ControlPing, question), soon(), status);
    std::string_view text;
    if (MsgReadString(reply, text) != MSG_SUCCESS) return "status " + std::to_string(status);
    return std::string(text);
}

TEST(Session, CarriesRequestsInEveryVersion) {
    for (const uint32_t version : {2, 3, 4, 5, 7}) {
        const Daemon daemon([](int connection) { echo(connection); });
        SessionStatus status;
        const auto session = connectTo(status, version);
        ASSERT_EQ(status, SESSION_SUCCESS) << version;
        const std::string large(900'000, 'x');
        for (const std::string& text : {"one"s, ""s, large, "two"s})
            EXPECT_EQ(ask(session, text), text) << version;
        EXPECT_FALSE(SessionSend(session, request(quorad::NSSNextPasswd), soon(), status));
        EXPECT_EQ(status, SESSION_SUCCESS) << "has no reply";
        EXPECT_EQ(ask(session, "three"), "three");
        EXPECT_EQ(SessionIsConnected(session), SESSION_SUCCESS);
    }
}

TEST(Session, AgreesOnSigning) {
    const auto no = SKEIN2_MSG_SIGNING_DISABLED;
    const auto may = SKEIN2_MSG_SIGNING_ALLOWED;
    const auto must = SKEIN2_MSG_SIGNING_REQUIRED;
    const struct {
        uint32_t version;
        Skein2MsgSignSetting client, server;
        SessionStatus status;
    } cases[] = {
        {5, no, no, SESSION_SUCCESS},
        {5, no, may, SESSION_SUCCESS},
        {5, no, must, SESSION_ACCESS_DENIED},
        {5, may, no, SESSION_SUCCESS},
        {5, may, may, SESSION_SUCCESS},
        {5, may, must, SESSION_SUCCESS},
        {5, must, no, SESSION_SIGNING_DISABLED},
        {5, must, may, SESSION_SUCCESS},
        {5, must, must, SESSION_SUCCESS},
        // The older versions can't sign, and are told less.
        {4, no, must, SESSION_INVALID_MSG},
        {3, no, must, SESSION_INVALID_MSG},
        {2, must, may, SESSION_SUCCESS},
    };
    for (const auto& c : cases) {
        const Daemon daemon([&](int connection) { echo(connection, c.server); });
        SessionStatus status;
        const auto session = connectTo(status, c.version, c.client);
        EXPECT_EQ(status, c.status) << c.version << c.client << c.server;
        if (!session) continue;
        EXPECT_EQ(ask(session, "x"), "x") << c.version << c.client << c.server;
    }
}

// What a client sends first, and its first request.
TEST(Session, SendsTheAgreedBytes) {
    std::string hello(8, '\0'), sent(48 + 12, '\0');
    int64_t before = time(nullptr);
    {
        const Daemon daemon([&](int connection) {
            recv_wrap(connection, hello, soon());
            send_wrap(connection, "\1\0\0\0\0\0\x10\0\x10\0\0\0\0\0\1\0"sv, soon());
            recv_wrap(connection, sent, soon());
        });
        SessionStatus status;
        const auto session = connectTo(status, 5, SKEIN2_MSG_SIGNING_ALLOWED);
        ASSERT_EQ(status, SESSION_SUCCESS);
        EXPECT_EQ(ask(session, "abcd"), "status 405");
        EXPECT_EQ(SessionIsConnected(session), SESSION_SOCKET_CLOSED);
    }
    EXPECT_EQ(hello, "\5\0\0\0\x08\0\1\0"sv);
    EXPECT_EQ(sent.substr(0, 10), "\x12\x80\xCD\xAB\x30\0\5\0\0\0"sv);
    const auto number = [&](size_t at, auto value) {
        memcpy(&value, &sent[at], sizeof value);
        return value;
    };
    EXPECT_EQ(number(10, int64_t()), getpid());
    EXPECT_THAT(number(22, int64_t()),
                testing::AllOf(testing::Ge(before), testing::Le(before + 9)));
    EXPECT_EQ(number(30, uint16_t()), MSG_IS_SIGNED);
    EXPECT_NE(number(32, uint64_t()), 0u);
    EXPECT_EQ(sent.substr(40), "\0\0\0\0\x0C\0\0\0\x64\0\4\4\0\0\0abcd\0"sv);
}

TEST(Session, RefusesStrangeDaemons) {
    const auto hello4 = "\1\0\0\0\0\0\x10\0"sv;
    const auto hello5 = "\1\0\0\0\0\0\x10\0\x10\0\0\0\0\0\0\0"sv;
    const struct {
        const char* what;
        uint32_t version;
        std::string_view answer;
        SessionStatus status;
    } cases[] = {
        {"refuses", 5, "\0\0\0\0"sv, SESSION_WRONG_PROTOCOL},
        {"refuses", 4, "\0\0\0\0"sv, SESSION_INVALID_MSG},
        {"refuses", 3, "\0\0\0\0"sv, SESSION_INVALID_MSG},
        {"another hello", 5, "\1\0\0\0\0\0\x10\0\x11\0\0\0\0\0\0\0"sv, SESSION_BAD_MSG_LEN},
        {"refuses with a reason", 5, "\1\0\0\0\0\0\x10\0\x10\0\xAA\1\0\0\0\0"sv,
         SESSION_SIGNING_DISABLED},
        {"cut hello", 5, hello5.substr(0, 9), SESSION_SOCKET_CLOSED},
        {"cut hello", 4, hello4.substr(0, 6), SESSION_SOCKET_CLOSED},
        {"silence", 5, "", SESSION_SOCKET_CLOSED},
    };
    for (const auto& c : cases) {
        const Daemon daemon([&](int connection) {
            char hello[8];
            recv_wrap(connection, std::span(hello, c.version == 5 ? 8 : 4), soon());
            send_wrap(connection, c.answer, soon());
        });
        SessionStatus status;
        EXPECT_FALSE(connectTo(status, c.version)) << c.what;
        EXPECT_EQ(status, c.status) << c.what << " " << c.version;
    }
}

TEST(Session, RefusesStrangeReplies) {
    const auto maximum = MSG_MAX_PAYLOAD;
    const struct {
        const char* what;
        uint32_t version;
        std::function<void(MsgHeader&)> change;
        SessionStatus status;
        char end = MSG_TAG_END;
    } cases[] = {
        {"as it should be", 5, [](MsgHeader&) {}, SESSION_SUCCESS},
        {"as it should be", 4, [](MsgHeader&) {}, SESSION_SUCCESS},
        {"magic", 5, [](MsgHeader& h) { h.magic++; }, SESSION_BAD_MAGIC},
        {"magic", 4, [](MsgHeader& h) { h.magic++; }, SESSION_BAD_MAGIC},
        {"magic", 3, [](MsgHeader& h) { h.magic++; }, SESSION_BAD_MAGIC},
        {"header length", 5, [](MsgHeader& h) { h.headerLength = 34; }, SESSION_BAD_HEADER_LEN},
        {"header length", 4, [](MsgHeader& h) { h.headerLength = 48; }, SESSION_BAD_HEADER_LEN},
        {"version", 5, [](MsgHeader& h) { h.version = 4; }, SESSION_MSG_VERS_MISMATCH},
        {"another process's", 5, [](MsgHeader& h) { h.processId++; }, SESSION_PID_MISMATCH},
        {"another process's", 4, [](MsgHeader& h) { h.processId++; }, SESSION_PID_MISMATCH},
        {"an older request's", 5, [](MsgHeader& h) { h.sequenceNumber--; },
         SESSION_SEQUENCE_NUM_MISMATCH},
        {"refused", 5, [](MsgHeader& h) { h.status = SESSION_ACCESS_DENIED; },
         SESSION_ACCESS_DENIED},
        {"signed wrongly", 5, [](MsgHeader& h) { h.flags = MSG_IS_SIGNED; }, SESSION_ACCESS_DENIED},
        {"too long", 5, [=](MsgHeader& h) { h.payloadLength = maximum + 1; }, SESSION_BAD_MSG_LEN},
        {"too long", 4, [=](MsgHeader& h) { h.payloadLength = maximum + 1; }, SESSION_BAD_MSG_LEN},
        {"shorter than its header", 2, [](MsgHeader& h) { h.payloadLength = -7; },
         SESSION_BAD_MSG_LEN},
        {"nothing in it", 5, [](MsgHeader& h) { h.payloadLength = 0; }, SESSION_BAD_MSG_LEN},
        {"cut", 5, [](MsgHeader& h) { h.payloadLength++; }, SESSION_SOCKET_CLOSED},
        {"more than it says", 5, [](MsgHeader& h) { h.payloadLength--; }, SESSION_BAD_MSG_LEN},
        {"no message", 5, [](MsgHeader&) {}, SESSION_SOCKET_ERROR, 0x0A},
    };
    for (const auto& c : cases) {
        const Daemon daemon([&](int connection) {
            SessionStatus status;
            SessionAccept(connection, connection, soon(), GetMsgTable(),
                          SKEIN2_MSG_SIGNING_DISABLED, status);
            MsgHeader header;
            ShreddedBytes payload;
            receiveHeader(connection, c.version, Socket::ofServer, header, payload, soon());
            receivePayload(connection, header.payloadLength, payload, soon());
            c.change(header);
            const MsgHandle reply = request(quorad::ControlPing);
            MsgGetData(reply).back() = c.end;
            send_wrap(connection, copyHeader2Buf(header, c.version, MsgGetData(reply)), soon());
            // Stays until the client goes, unless its going is the point.
            char byte;
            if (c.status != SESSION_SOCKET_CLOSED) recv_wrap(connection, {&byte, 1}, soon());
        });
        SessionStatus status;
        const auto session = connectTo(status, c.version);
        ASSERT_EQ(status, SESSION_SUCCESS);
        SessionSend(session, request(quorad::ControlPing), soon(), status);
        EXPECT_EQ(status, c.status) << c.what << " " << c.version;
        EXPECT_EQ(SessionIsConnected(session) == SESSION_SUCCESS, c.status == SESSION_SUCCESS)
            << c.what << ": what comes later belongs to no request";
    }
}

TEST(Session, EndsWithItsDeadline) {
    // One byte at a time would take longer than the limit in all, but not for any single wait.
    const Daemon daemon(
        [](int connection) {
            SessionStatus status;
            const auto session = SessionAccept(connection, connection, soon(), GetMsgTable(),
                                               SKEIN2_MSG_SIGNING_DISABLED, status);
            SessionRecv(session, soon(), status);
            while (send(connection, "\x12", 1, MSG_NOSIGNAL) == 1)
                std::this_thread::sleep_for(30ms);
        },
        2);
    for (const auto limit : {200ms, 1200ms}) {
        SessionStatus status;
        const auto session = connectTo(status);
        const auto start = std::chrono::steady_clock::now();
        SessionSend(session, request(quorad::ControlPing), Deadline::after(limit), status);
        EXPECT_EQ(status, SESSION_TIMEOUT);
        EXPECT_LT(std::chrono::steady_clock::now() - start, limit + 3s);
        EXPECT_EQ(ask(session, "again"), "status 405");
    }
}

TEST(Session, TellsABusyDaemonFromAnAbsentOne) {
    SessionStatus status;
    unlink(PATH);
    EXPECT_FALSE(connectTo(status));
    EXPECT_EQ(status, SESSION_SOCKET_ERROR);
    EXPECT_FALSE(
        SessionConnect("tmp/daemon", GetMsgTable(), soon(), SKEIN2_MSG_SIGNING_DISABLED, status));
    EXPECT_EQ(status, SESSION_PATH_DOES_NOT_EXIST);

    const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, PATH);
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(listener, 0), 0);
    const int waiting = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(connect(waiting, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);

    EXPECT_FALSE(SessionConnect(PATH, GetMsgTable(), Deadline::after(100ms),
                                SKEIN2_MSG_SIGNING_DISABLED, status));
    EXPECT_EQ(status, SESSION_CONNECT_TIMEOUT);

    // As soon as there is room, the client gets in.
    std::thread daemon([&] {
        std::this_thread::sleep_for(100ms);
        close(accept(listener, nullptr, nullptr));
        const int connection = accept(listener, nullptr, nullptr);
        echo(connection);
        close(connection);
    });
    auto session = connectTo(status);
    EXPECT_EQ(status, SESSION_SUCCESS);
    EXPECT_EQ(ask(session, "x"), "x");
    session.reset();
    daemon.join();
    close(waiting);
    close(listener);
}

TEST(Session, AnswersWhoItIs) {
    const Daemon daemon([](int connection) {
        SessionStatus status;
        const auto session = SessionAccept(connection, connection, soon(), GetMsgTable(),
                                           SKEIN2_MSG_SIGNING_DISABLED, status);
        SessionRecv(session, soon(), status);
        SessionServerSend(session, request(quorad::_ProcessAuthChallenge2), soon());
        const MsgHandle answer = SessionRecv(session, soon(), status);
        EXPECT_EQ(Msg2String(answer), "_ProcessAuthChallenge2[]");
        SessionServerSend(session, request(quorad::ControlPing, "welcome"), soon());
    });
    SessionStatus status;
    EXPECT_EQ(ask(connectTo(status), "question"), "welcome");
}

TEST(Server, KnowsWhoDemandsWhat) {
    const Daemon daemon([](int connection) {
        SessionStatus status;
        uid_t user;
        gid_t group;
        pid_t process;
        const auto session = SessionAccept(connection, connection, soon(), GetMsgTable(),
                                           SKEIN2_MSG_SIGNING_DISABLED, status);
        SessionRecv(session, soon(), status);
        EXPECT_EQ(SessionProcessIdentity(session, user, group), SESSION_IDENTITY_UNKNOWN);
        SessionServerSend(session, request(quorad::ControlPing), soon());
        SessionRecv(session, soon(), status);
        ASSERT_EQ(SessionProcessIdentity(session, user, group), SESSION_SUCCESS);
        EXPECT_EQ(user, getuid());
        EXPECT_EQ(group, getgid());
        ASSERT_EQ(SessionProcessPid(session, process), SESSION_SUCCESS);
        EXPECT_EQ(process, getpid());
        SessionClearIdentity(session);
        EXPECT_EQ(SessionProcessIdentity(session, user, group), SESSION_IDENTITY_UNKNOWN);
        SessionServerSend(session, request(quorad::ControlPing), soon());
    });
    SessionStatus status;
    const auto session = connectTo(status);
    for (const uint16_t type : {quorad::ControlPing, quorad::ControlShutdown}) {
        EXPECT_TRUE(SessionSend(session, request(type), soon(), status));
        EXPECT_EQ(status, SESSION_SUCCESS);
    }
}

TEST(Server, RefusesStrangeClients) {
    const auto no = SKEIN2_MSG_SIGNING_DISABLED;
    const auto must = SKEIN2_MSG_SIGNING_REQUIRED;
    const auto hello = "\5\0\0\0\x08\0\2\0"sv;
    const struct {
        const char* what;
        Skein2MsgSignSetting sign;
        std::string bytes;
        SessionStatus status;
        std::string_view answer;
    } cases[] = {
        {"an unknown version", no, "\6\0\0\0"s, SESSION_WRONG_PROTOCOL, "\0\0\0\0"sv},
        {"a version that can't sign", must, "\2\0\0\0"s, SESSION_ACCESS_DENIED, "\0\0\0\0"sv},
        {"another hello", no, "\5\0\0\0\x09\0\0\0"s, SESSION_BAD_MSG_LEN,
         "\1\0\0\0\0\0\x10\0\x10\0\xA2\1\0\0\0\0"sv},
        {"no will to sign", must, "\5\0\0\0\x08\0\0\0"s, SESSION_ACCESS_DENIED,
         "\1\0\0\0\0\0\x10\0\x10\0\xA9\1\0\0\2\0"sv},
        {"a wrong magic", no, "\2\0\0\0\0\0\0\0\x0B\0\0\0\0\0\0"s, SESSION_BAD_MAGIC, "\1\0\0\0"sv},
        {"too long", no, "\2\0\0\0\x12\x80\xCD\xAB\0\0\x20\0"s, SESSION_BAD_MSG_LEN, "\1\0\0\0"sv},
        {"not signed", must, std::string(hello) + std::string(44, '\0') + "\3\0\0\0\x64\0\0"s,
         SESSION_WILL_RETRY, ""},
    };
    for (const auto& c : cases) {
        int pair[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
        send_wrap(pair[0], c.bytes, soon());
        shutdown(pair[0], SHUT_WR);
        SessionStatus status;
        const auto session = SessionAccept(pair[1], pair[1], soon(), GetMsgTable(), c.sign, status);
        if (session) {
            EXPECT_FALSE(SessionRecv(session, soon(), status)) << c.what;
        }
        EXPECT_EQ(status, c.status) << c.what;
        close(pair[1]);
        std::string answer(100, '\0');
        answer.resize(recv(pair[0], answer.data(), answer.size(), MSG_WAITALL));
        if (c.status != SESSION_WILL_RETRY) {
            EXPECT_EQ(answer, c.answer) << c.what;
        } else {
            ASSERT_EQ(answer.size(), 16u + 48) << "a header without a message";
            EXPECT_EQ(answer.substr(16 + 40), "\xA9\1\0\0\0\0\0\0"sv);
        }
        close(pair[0]);
    }
}

// Over pipes the kernel doesn't tell who the peer is; only version 2 can find out all the same.
TEST(Server, ChallengesAPeerOnPipes) {
    for (const bool isHonest : {true, false}) {
        int requests[2], replies[2];
        ASSERT_EQ(pipe(requests), 0);
        ASSERT_EQ(pipe(replies), 0);
        std::thread client([&] {
            const auto send = [&](const MsgHandle& message) {
                MsgHeader header;
                MsgComplete(message);
                header.payloadLength = MsgGetData(message).size() - MSG_HEADER_ROOM;
                send_wrap(requests[1], copyHeader2Buf(header, 2, MsgGetData(message)), soon());
            };
            const auto receive = [&] {
                MsgHeader header;
                ShreddedBytes payload;
                MsgStatus status;
                receiveHeader(replies[0], 2, Socket::ofServer, header, payload, soon());
                receivePayload(replies[0], header.payloadLength, payload, soon());
                return MsgNewFromData(std::move(payload), GetMsgTable(), status);
            };
            MsgStatus status;
            sendNumbers(requests[1], soon(), uint32_t{2});
            uint32_t accepted;
            receiveNumbers(replies[0], soon(), accepted);
            send(MsgNew(quorad::ControlShutdown, GetMsgTable(), status));

            EXPECT_EQ(Msg2String(receive()), "_ProcessAuthChallenge[]");
            const MsgHandle claim = MsgNew(quorad::_ProcessAuthChallenge, GetMsgTable(), status);
            MsgWriteUInt32(claim, 1234);
            MsgWriteUInt32(claim, 5678);
            send(claim);

            const MsgHandle question = receive();
            const MsgHandle answer = MsgNew(quorad::_ProcessAuthChallenge, GetMsgTable(), status);
            for (int i = 0; i < 2; ++i) {
                std::string_view path;
                ASSERT_EQ(MsgReadString(question, path), MSG_SUCCESS);
                EXPECT_THAT(std::string(path), testing::StartsWith("/var/velmora/tmp/quorad."));
                std::string secret(1024, '\0');
                FILE* file = fopen(std::string(path).c_str(), "r");
                ASSERT_TRUE(file);
                EXPECT_EQ(fread(secret.data(), 1, secret.size(), file), secret.size());
                fclose(file);
                if (!isHonest) secret[1000] ^= 1;
                MsgWriteBlob(answer, secret);
            }
            send(answer);
        });
        SessionStatus status;
        const auto session = SessionAccept(requests[0], replies[1], soon(), GetMsgTable(),
                                           SKEIN2_MSG_SIGNING_DISABLED, status);
        const MsgHandle question = SessionRecv(session, soon(), status);
        client.join();
        uid_t user = 0;
        gid_t group = 0;
        if (isHonest) {
            EXPECT_EQ(Msg2String(question), "ControlShutdown[]");
            EXPECT_EQ(SessionProcessIdentity(session, user, group), SESSION_SUCCESS);
            EXPECT_EQ(user, 1234u);
            EXPECT_EQ(group, 5678u);
        } else {
            EXPECT_EQ(status, SESSION_PROCESS_AUTH_FAILED);
            EXPECT_EQ(SessionProcessIdentity(session, user, group), SESSION_IDENTITY_UNKNOWN);
        }
        EXPECT_NE(system("ls /var/velmora/tmp | grep -q ."), 0) << "the secrets are gone";
        for (const int descriptor : {requests[0], requests[1], replies[0], replies[1]})
            close(descriptor);
    }
}

TEST(Server, ChallengesAPeerOnceHoweverOftenItAsks) {
    int requests[2], replies[2];
    ASSERT_EQ(pipe(requests), 0);
    ASSERT_EQ(pipe(replies), 0);
    sendNumbers(requests[1], soon(), uint32_t{2});
    const MsgHandle shutdown = request(quorad::ControlShutdown);
    MsgHeader header;
    header.payloadLength = MsgGetData(shutdown).size() - MSG_HEADER_ROOM;
    for (int i = 0; i < 100; ++i)
        send_wrap(requests[1], copyHeader2Buf(header, 2, MsgGetData(shutdown)), soon());
    close(requests[1]);

    SessionStatus status;
    const auto session = SessionAccept(requests[0], replies[1], soon(), GetMsgTable(),
                                       SKEIN2_MSG_SIGNING_DISABLED, status);
    EXPECT_FALSE(SessionRecv(session, soon(), status));
    EXPECT_EQ(status, SESSION_PROCESS_AUTH_FAILED);
    char sent[4096];
    EXPECT_LT(read(replies[0], sent, sizeof sent), 50) << "the greeting and one challenge";
    for (const int descriptor : {requests[0], replies[0], replies[1]}) close(descriptor);
}

TEST(Signature, DependsOnEveryPart) {
    MsgHeader header;
    header.processId = 1;
    header.sequenceNumber = 2;
    header.time = 3;
    const uint64_t signature = generateSignatureV5(header, "payload");
    header.signature = signature;
    EXPECT_EQ(generateSignatureV5(header, "payload"), signature);
    EXPECT_EQ(verifySignatureV5(header, "payload"), SESSION_SUCCESS);
    EXPECT_EQ(verifySignatureV5(header, "pazload"), SESSION_ACCESS_DENIED);
    for (void (*change)(MsgHeader&) : {
             +[](MsgHeader& h) { h.processId++; },
             +[](MsgHeader& h) { h.sequenceNumber++; },
             +[](MsgHeader& h) { h.time++; },
             +[](MsgHeader& h) { h.status++; },
             +[](MsgHeader& h) { h.signature++; },
         }) {
        MsgHeader changed = header;
        change(changed);
        EXPECT_EQ(verifySignatureV5(changed, "payload"), SESSION_ACCESS_DENIED);
    }
}

}  // namespace
