// The library lives in other people's processes, on whatever threads these have.

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>

#include "client/client_context.h"
#include "client/daemon_process.h"
#include "client/properties2.h"

using namespace std::chrono_literals;

namespace {

// One question as a module in another process asks it.
std::string lookUp(const CProperties2& configuration, std::string_view name) {
    int ignored;
    if (configuration.isStringInPropertyList("ignored", name, "", ignored)) return "ignored";
    ClientContext context;
    context.daemonName = "sxd";
    context.programName = "guest";
    context.socketPath = configuration.getPropertyWithDefault("socket", "");
    context.msgDefs = VSXPrivGetMsgTable();
    context.signSetting = SKEIN2_MSG_SIGNING_ALLOWED;
    context.deadline = Deadline::after(60s);
    InitClientContext(context, "syslog", CLOG_LEVEL_DEBUG);
    StartSkein2Logging(context);
    LogBufferWrite(context.log, CLOG_LEVEL_DEBUG, "looking for %.*s", static_cast<int>(name.size()),
                   name.data());
    if (!OpenSKEIN2Session(context)) return "no session";

    MsgStatus status;
    SessionStatus sent;
    const MsgHandle request = MsgNew(sxd::NSSGetPasswdDataByName2, context.msgDefs, status);
    MsgWriteString(request, name);
    MsgWriteBool(request, false);
    MsgComplete(request);
    return Msg2String(SessionSend(context.session, request, context.deadline, sent));
}

// The descriptors that a program started now would get.
std::vector<int> inheritedDescriptors() {
    std::vector<int> descriptors;
    for (int descriptor = 0; descriptor < 200; ++descriptor)
        if (const int flags = fcntl(descriptor, F_GETFD); flags >= 0 && !(flags & FD_CLOEXEC))
            descriptors.push_back(descriptor);
    return descriptors;
}

size_t countDescriptors() {
    const std::filesystem::directory_iterator descriptors("/proc/self/fd");
    return std::distance(begin(descriptors), end(descriptors));
}

TEST(Guest, AnswersOnAnyThreadWhileOthersFork) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "a forked child can wait for ever for a lock of the sanitizer's allocator";
#endif
    const DaemonProcess daemon({"--sign", "allowed"});
    CProperties2 configuration;
    configuration.loadFromText(std::string("ignored: x, y\nsocket: ") + DaemonProcess::SOCKET);

    const std::vector<int> inherited = inheritedDescriptors();
    const auto root = "NSSGetPasswdDataByName2[True,\"root\",";
    std::atomic<int> answers = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 20; ++round) {
                EXPECT_THAT(lookUp(configuration, "root"), testing::StartsWith(root));
                EXPECT_EQ(lookUp(configuration, "y"), "ignored");
                ++answers;
            }
        });
    while (CAN_FORK_BESIDE_THREADS && answers < 100) {
        const pid_t child = fork();
        if (child == 0) {
            if (inheritedDescriptors() != inherited) _exit(2);
            _exit(lookUp(configuration, "root").starts_with(root) ? 0 : 1);
        }
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << "0x100: no answer, 0x200: a descriptor for its children";
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(Guest, LeavesItsHostAsItWas) {
    const DaemonProcess daemon({"--cut", "30"});
    CProperties2 configuration;
    configuration.loadFromText(std::string("socket: ") + DaemonProcess::SOCKET);
    const auto handler = [](int) {};
    signal(SIGPIPE, handler);
    umask(027);
    srandom(1);
    const long expected = random();
    srandom(1);
    const size_t before = countDescriptors();
    EXPECT_EQ(lookUp(configuration, "root"), "Msg=0");
    EXPECT_EQ(countDescriptors(), before);
    EXPECT_EQ(random(), expected);
    EXPECT_EQ(umask(022), 027u);
    EXPECT_EQ(signal(SIGPIPE, SIG_DFL), static_cast<sighandler_t>(handler));
}

TEST(Guest, SurvivesALimitForFiles) {
    std::ofstream("/tmp/guest.log") << "full\n";
    const pid_t child = fork();
    if (child == 0) {
        const rlimit none{0, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &none);
        CLogStatus status;
        const CLogHandle log = OpenFileLog("guest", "/tmp/guest.log", status);
        _exit(CLogWrite(log, CLOG_LEVEL_ERROR, "lost") == CLOG_SYSTEM_ERROR ? 0 : 1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

}  // namespace
