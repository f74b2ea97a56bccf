// Stands in for the agent daemon and the audit daemon at the other end of the local RPC protocol.
//
//   standin_daemon [OPTION ...] SOCKET
//
// It serves as soon as the socket is there, any number of clients at once, and writes each request
// to its standard output. It knows the users of a passwd file and answers ControlLog2, SXPing,
// ZoneRefreshObject (0 for a user that it knows, else 1) and the two NSSGetPasswdData requests of
// the audit daemon.
//
//   --passwd FILE      the users; /etc/passwd
//   --sign SETTING     "allowed" or "required"
//   --delay SECONDS    before each reply; may be a fraction
//   --busy             has no room for new connections
//   --silent           takes connections and says nothing
//   --cut BYTES        ends the connection after that many bytes of a reply
//   --trickle SECONDS  between any two bytes of a reply
//   --items NUMBER     puts no more than that many items into a reply
//   --always USER      gives that user's entry, whoever is asked for

#include <getopt.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "client/server.h"

namespace {

using Seconds = std::chrono::duration<double>;

struct Options {
    std::string passwd = "/etc/passwd";
    Skein2MsgSignSetting sign = SKEIN2_MSG_SIGNING_DISABLED;
    Seconds delay{0};
    bool isBusy = false;
    bool isSilent = false;
    std::optional<size_t> cut;
    Seconds trickle{0};
    size_t items = SIZE_MAX;
    std::string always;
} options;

// The two daemons have no type in common that differs, so one table does for both.
constexpr MsgDefinitionEntry MESSAGES[] = {
    {quorad::_ProcessAuthChallenge2, NR, "_ProcessAuthChallenge2"},
    {sxd::SXPing, NR, "SXPing"},
    {quorad::ControlLog2, NR, "ControlLog2"},
    {quorad::ZoneRefreshObject, AUTH_REQ, "ZoneRefreshObject"},
    {sxd::NSSGetPasswdDataByName2, NR_SENS, "NSSGetPasswdDataByName2"},
    {sxd::NSSGetPasswdDataByUID2, NR_SENS, "NSSGetPasswdDataByUID2"},
};

struct User {
    std::string name, password, gecos, home, shell;
    uint32_t uid, gid;
};

template <class IsWanted>
std::optional<User> findUser(IsWanted isWanted) {
    FILE* file = fopen(options.passwd.c_str(), "re");
    if (!file) return std::nullopt;
    std::optional<User> found;
    passwd entry, *result;
    char buffer[4096];
    while (!found && fgetpwent_r(file, &entry, buffer, sizeof buffer, &result) == 0) {
        if (options.always.empty() ? isWanted(entry) : options.always == entry.pw_name)
            found = User{entry.pw_name,  entry.pw_passwd, entry.pw_gecos, entry.pw_dir,
                         entry.pw_shell, entry.pw_uid,    entry.pw_gid};
    }
    fclose(file);
    return found;
}

// A reply whose items end where --items says.
class Reply final {
public:
    explicit Reply(uint16_t type) {
        MsgStatus status;
        m_message = MsgNew(type, MESSAGES, status);
    }
    template <class Value>
    void write(MsgStatus (*writer)(const MsgHandle&, Value), const Value& value) {
        if (m_count++ < options.items) writer(m_message, value);
    }
    MsgHandle complete() {
        MsgComplete(m_message);
        return std::move(m_message);
    }

private:
    MsgHandle m_message;
    size_t m_count = 0;
};

void writeUser(Reply& reply, const std::optional<User>& user) {
    reply.write(MsgWriteBool, user.has_value());
    if (!user) return;
    reply.write<std::string_view>(MsgWriteString, user->name);
    reply.write<std::string_view>(MsgWriteString, user->password);
    reply.write(MsgWriteUInt32, user->uid);
    reply.write(MsgWriteUInt32, user->gid);
    reply.write<std::string_view>(MsgWriteString, user->gecos);
    reply.write<std::string_view>(MsgWriteString, user->home);
    reply.write<std::string_view>(MsgWriteString, user->shell);
}

MsgHandle answer(const MsgHandle& request) {
    uint16_t type = 0;
    std::string_view name;
    uint32_t uid = 0;
    int32_t kind;
    const auto hasName = [&](const passwd& entry) { return name == entry.pw_name; };
    const auto hasUid = [&](const passwd& entry) { return uid == entry.pw_uid; };
    if (MsgReadMsgType(request, type) != MSG_SUCCESS) return nullptr;
    Reply reply(type);
    switch (type) {
        case sxd::NSSGetPasswdDataByName2:
            if (MsgReadString(request, name) != MSG_SUCCESS) return nullptr;
            writeUser(reply, findUser(hasName));
            break;
        case sxd::NSSGetPasswdDataByUID2:
            if (MsgReadUInt32(request, uid) != MSG_SUCCESS) return nullptr;
            writeUser(reply, findUser(hasUid));
            break;
        case quorad::ZoneRefreshObject:
            if (MsgReadInt32(request, kind) != MSG_SUCCESS ||
                MsgReadString(request, name) != MSG_SUCCESS)
                return nullptr;
            reply.write(MsgWriteInt32, findUser(hasName) ? 0 : 1);
            reply.write<std::span<const std::string_view>>(MsgWriteStringSet, {});
            break;
        default:
            break;
    }
    return reply.complete();
}

// Passes replies on as --cut and --trickle say.
void relayReplies(int replies, int connection) {
    size_t passed = 0;
    char byte;
    while (read(replies, &byte, 1) == 1 && passed++ != options.cut.value_or(SIZE_MAX) &&
           send(connection, &byte, 1, MSG_NOSIGNAL) == 1)
        std::this_thread::sleep_for(options.trickle);
    shutdown(connection, SHUT_RDWR);
    close(replies);
}

void serve(int connection) {
    const int output = dup(connection);
    SessionStatus status;
    const auto session =
        SessionAccept(connection, output, Deadline::never(), MESSAGES, options.sign, status);
    std::thread relay;
    int pair[2];
    const bool isRelayed = options.cut || options.trickle.count() > 0;
    if (isRelayed && socketpair(AF_UNIX, SOCK_STREAM, 0, pair) == 0) {
        dup2(pair[0], output);
        close(pair[0]);
        relay = std::thread(relayReplies, pair[1], connection);
    }
    while (const MsgHandle request = SessionRecv(session, Deadline::never(), status)) {
        // In one piece, since other clients are served at the same time.
        fputs((Msg2String(request) + "\n").c_str(), stdout);
        std::this_thread::sleep_for(options.delay);
        if (SessionServerSend(session, answer(request), Deadline::never()) != SESSION_SUCCESS)
            break;
    }
    close(output);
    if (relay.joinable()) relay.join();
    close(connection);
}

// Fills the queue of a socket, so that whoever comes has to wait.
void fill(const sockaddr_un& address) {
    for (;;) {
        const int client = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0);
        if (connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            return;
    }
}

[[noreturn]] void fail(const char* what) {
    perror(what);
    exit(1);
}

void readOptions(int argc, char** argv) {
    const option known[] = {
        {"passwd", required_argument, nullptr, 'p'},  {"sign", required_argument, nullptr, 's'},
        {"delay", required_argument, nullptr, 'd'},   {"busy", no_argument, nullptr, 'b'},
        {"silent", no_argument, nullptr, 'q'},        {"cut", required_argument, nullptr, 'c'},
        {"trickle", required_argument, nullptr, 't'}, {"items", required_argument, nullptr, 'i'},
        {"always", required_argument, nullptr, 'a'},  {}};
    for (int given; (given = getopt_long(argc, argv, "", known, nullptr)) != -1;) {
        switch (given) {
            case 'p':
                options.passwd = optarg;
                break;
            case 's':
                options.sign = SignStringToSignSetting(optarg);
                break;
            case 'd':
                options.delay = Seconds(atof(optarg));
                break;
            case 'b':
                options.isBusy = true;
                break;
            case 'q':
                options.isSilent = true;
                break;
            case 'c':
                options.cut = strtoul(optarg, nullptr, 10);
                break;
            case 't':
                options.trickle = Seconds(atof(optarg));
                break;
            case 'i':
                options.items = strtoul(optarg, nullptr, 10);
                break;
            case 'a':
                options.always = optarg;
                break;
            default:
                exit(2);
        }
    }
}

}  // namespace

int main(int argc, char** argv) {
    readOptions(argc, argv);
    sockaddr_un address{AF_UNIX, {}};
    if (optind + 1 != argc || strlen(argv[optind]) + 5 > sizeof address.sun_path) {
        fprintf(stderr, "usage: %s [OPTION ...] SOCKET\n", argv[0]);
        return 2;
    }
    setlinebuf(stdout);

    // The name appears when the socket can be connected to, not before.
    const std::string path = argv[optind], unfinished = path + ".new";
    strcpy(address.sun_path, unfinished.c_str());
    unlink(unfinished.c_str());
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, options.isBusy ? 0 : SOMAXCONN) != 0)
        fail("listen");
    if (options.isBusy) fill(address);
    if (rename(unfinished.c_str(), path.c_str()) != 0) fail("rename");
    if (options.isBusy) pause();
    for (;;) {
        const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection < 0) fail("accept");
        if (!options.isSilent) std::thread(serve, connection).detach();
    }
}
