// Where entries come from and which shells they get, against a daemon in a process of its own.

#include "nss/lookup.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "nss/quern_library.h"
#include "nss/sxd_query.h"
#include "nss/test_host.h"
#include "safe/clock.h"
#include "safe/descriptor.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

const char AUDITED[] = "/opt/velmora/libexec/velmorta";

enum class Host { machine, container };

// The status and error, or the entry as in a passwd file.
std::string lookUp(const std::string& query, size_t length = 4096, Host host = Host::machine) {
    const auto configuration = readAuditConfiguration();
    AuditContext context;
    InitAuditLevelContext(context, *configuration);
    context.isDockerContainer = host == Host::container;
    std::vector<char> buffer(length);
    passwd entry{};
    NssLookupRequest request{.context = &context,
                             .name = query.c_str(),
                             .uid = static_cast<uid_t>(atoi(query.c_str())),
                             .buffer = buffer.data(),
                             .bufferLength = length,
                             .result = &entry};
    const bool isUid = isdigit(query[0]);
    const nss_status status =
        _nss_velmorta_core_r(isUid ? QueryType::byUid : QueryType::byName, request);
    if (status != NSS_STATUS_SUCCESS)
        return std::to_string(status) + " " +
               (request.error ? strerrorname_np(request.error) : "0");
    EXPECT_EQ(request.error, 0);
    std::string text = std::string(entry.pw_name) + ":" + entry.pw_passwd;
    text += ":" + std::to_string(entry.pw_uid) + ":" + std::to_string(entry.pw_gid);
    return text + ":" + entry.pw_gecos + ":" + entry.pw_dir + ":" + entry.pw_shell;
}

// The shell alone.
std::string shellOf(const std::string& user) {
    const std::string answer = lookUp(user);
    return answer.substr(answer.rfind(':') + 1);
}

// The daemon's requests as one text.
std::string requestsOf(const DaemonProcess& daemon) {
    std::string text;
    for (const std::string& request : daemon.requests()) text += request + "\n";
    return text;
}

class Lookup : public testing::Test {
protected:
    void SetUp() override { makeAuditedHost(); }
};

TEST_F(Lookup, AsksTheDaemonFirst) {
    const DaemonProcess daemon(withUsers());
    const std::string eve = "eve:*:10001:10002:sxd:/home/eve:" + std::string(AUDITED);
    EXPECT_EQ(lookUp("eve"), eve);
    EXPECT_EQ(lookUp("10001"), eve);
    EXPECT_THAT(lookUp("ann"), HasSubstr("sxd"));
    EXPECT_EQ(lookUp("tom"), "0 ENOENT") << "the daemon knows best";
    EXPECT_EQ(lookUp(""), "0 ENOENT");
    EXPECT_EQ(lookUp("10006"), "-1 EIO") << "has no name";
    const size_t texts = strlen("eve.*.sxd./home/eve..") + strlen(AUDITED);
    EXPECT_EQ(lookUp("eve", texts), eve);
    EXPECT_EQ(lookUp("eve", texts - 1), "-2 ERANGE");
    EXPECT_EQ(lookUp("eve", 0), "0 0");

    setenv("VXQ_OVERRIDE_MODE", "1", 1);
    EXPECT_EQ(lookUp("eve"), "0 ENOENT");
    EXPECT_THAT(daemon.requests().back(), HasSubstr("\"eve@localhost\""));
    EXPECT_EQ(lookUp(std::string(502, 'x')), "-1 ENOBUFS");
    unsetenv("VXQ_OVERRIDE_MODE");
}

TEST_F(Lookup, AsksTheDaemonNotAlways) {
    const DaemonProcess daemon(withUsers());
    EXPECT_THAT(lookUp("ann", 4096, Host::container), HasSubstr("local"));
    EXPECT_THAT(lookUp("eve", 4096, Host::container), HasSubstr("sxd"));
    const size_t requests = daemon.requests().size();

    configure("user.ignore: ann, eve\nuid.ignore: 10001 ann::1001");
    EXPECT_THAT(lookUp("ann"), HasSubstr("local"));
    EXPECT_THAT(lookUp("1001"), HasSubstr("local"));
    EXPECT_EQ(lookUp("eve"), "0 ENOENT");
    EXPECT_EQ(lookUp("10001"), "0 ENOENT");
    configure("nss.program.ignore: cat, nss_lookup_test");
    EXPECT_EQ(lookUp("eve"), "0 0");
    configure();
    unlink("/opt/velmora/sbin/quorad");
    EXPECT_EQ(lookUp("eve"), "0 0");
    EXPECT_EQ(daemon.requests().size(), requests);
}

TEST_F(Lookup, DecidesWhoIsAudited) {
    const char NONE[] = "/bin/false", OWN[] = "/bin/bash", LEFT[] = "-1 EIO";
    writeFile("/etc/velmorix/share/apu.lst", "x\ntom:::::\ntom::::::\n");
    const struct {
        const char *configuration, *user, *withDaemon, *without;
    } cases[] = {
        {"", "ann", AUDITED, LEFT},
        {"nss.alt.zone.auditlevel: No_Audit", "ann", OWN, OWN},
        {"nss.alt.zone.auditlevel: 1", "ann", OWN, OWN},
        {"nss.alt.zone.auditlevel: 2", "ann", AUDITED, LEFT},
        {"nss.alt.zone.auditlevel: audit_required", "ann", AUDITED, NONE},
        {"nss.alt.zone.auditlevel: audit_required", "tom", "0 ENOENT", AUDITED},
        {"nss.alt.zone.auditlevel: audit_required\nsxsh.user.skiplist: eve, ann", "ann", OWN, OWN},
        {"nss.user.override.userlist: ann:no_audit", "ann", OWN, OWN},
        {"nss.user.override.userlist: ann:audit_required::aduser", "ann", AUDITED, NONE},
        {"nss.user.override.userlist: 1001:no_audit", "ann", AUDITED, LEFT},
        {"nss.user.override.userlist: ann\nnss.user.override.auditlevel: no_audit", "ann", OWN,
         OWN},
        {"user.ignore: ann:no_audit", "ann", OWN, OWN},
        {"user.ignore: ann\nuser.ignore.audit.level: 1", "ann", OWN, OWN},
        {"user.ignore: ann", "ann", AUDITED, LEFT},
        {"user.ignore: ann\nnss.user.conflict.auditlevel: audit_required", "ann", AUDITED, NONE},
        {"user.ignore: ann\nnss.user.conflict.auditlevel: no_audit", "ann", OWN, OWN},
        {"user.ignore: ann\nnss.user.conflict.auditlevel: no_audit\nnss.audit.compat: true", "ann",
         AUDITED, LEFT},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        DaemonProcess daemon(withUsers());
        EXPECT_EQ(shellOf(c.user), c.withDaemon) << c.configuration;
        daemon.stop();
        unlink(DaemonProcess::SOCKET);
        EXPECT_EQ(shellOf(c.user), c.without) << c.configuration;
    }
}

TEST_F(Lookup, ReplacesShellsThatLogIn) {
    const DaemonProcess daemon(withUsers());
    EXPECT_EQ(shellOf("off"), "/sbin/nologin");
    EXPECT_EQ(shellOf("odd"), "/bin/none") << "no such file";
    EXPECT_EQ(shellOf("bob"), AUDITED) << "no shell";
    writeFile("/opt/velmora/bin/vsxx/sh", "");
    writeFile("/opt/velmora/bin/vsxx/bash", "");
    EXPECT_EQ(shellOf("bob"), "/opt/velmora/bin/vsxx/sh");
    EXPECT_EQ(shellOf("eve"), "/opt/velmora/bin/vsxx/bash");
    configure("nss.nologin.shell: ash");
    EXPECT_EQ(shellOf("eve"), "/bin/bash");
    configure("nss.nologin.shell: bin/bash/bin/bash, /bin/bash1, n/b");
    EXPECT_EQ(shellOf("eve"), "/opt/velmora/bin/vsxx/bash");
}

TEST_F(Lookup, AsksTheAgentWhereNothingIsConfigured) {
    writeFile("/tmp/directory", "_UnixName=ann;_AuditLevel=1\n_UnixName=eve;_AuditLevel=0\n");
    setenv("STANDIN_DIRECTORY", "/tmp/directory", 1);
    create_directories(std::filesystem::path("/opt/velmora/lib"));
    std::filesystem::copy(STANDIN_QUERN, "/opt/velmora/lib/libquern.so");
    const DaemonProcess daemon(withUsers());
    EXPECT_EQ(shellOf("ann"), "/bin/bash");
    EXPECT_EQ(shellOf("eve"), AUDITED);
    EXPECT_EQ(shellOf("bob"), AUDITED) << "the agent doesn't know him";
    unlink("/tmp/directory");
    EXPECT_EQ(shellOf("ann"), AUDITED) << "the agent is away";
    unloadQuernLibrary();
}

TEST_F(Lookup, KeepsUsersOutOfJoinedHostsThatCantAudit) {
    writeFile("/var/velmorix/kset.host", "host");
    writeFile("/var/velmorix/kset.domain", "corp.test");
    EXPECT_EQ(shellOf("ann"), "/bin/false");
    writeFile("/etc/velmorix/velmorix.conf", "nss.shell.nologin: /bin/closed\n");
    EXPECT_EQ(shellOf("ann"), "/bin/closed");
    for (const char* empty : {"nss.shell.nologin:\n", "nss.shell.nologin: \"\"\n"}) {
        writeFile("/etc/velmorix/velmorix.conf", empty);
        EXPECT_EQ(shellOf("ann"), "/bin/false");
    }
    writeFile("/etc/velmorix/velmorix.conf", "nss.shell.emergency.enabled: true\n");
    EXPECT_EQ(shellOf("ann"), "/opt/velmora/bin/vxq_emergency_sh");
    writeFile("/etc/velmorix/share/apu.lst", "+::::::\n");
    EXPECT_EQ(shellOf("ann"), AUDITED);
    writeFile("/var/velmorix/VXQ_TRELK_IN_PROGRESS", "");
    EXPECT_EQ(shellOf("ann"), "-1 EIO");
}

TEST_F(Lookup, NeverStopsAuditingForABadConfiguration) {
    configure("nss.alt.zone.auditlevel: no_audit\nsxsh.user.skiplist: file:/tmp/skipped\n");
    writeFile("/tmp/skipped", "ann");
    EXPECT_EQ(shellOf("ann"), "/bin/bash");
    chmod(AUDIT_CONFIGURATION, 0666);
    EXPECT_EQ(shellOf("ann"), "-1 EIO") << "others could have written it";
    chmod(AUDIT_CONFIGURATION, 0644);
    unlink(AUDIT_CONFIGURATION);
    EXPECT_EQ(shellOf("ann"), "/bin/bash") << "not an audited host";
}

TEST_F(Lookup, TellsTheLogWhatItDoes) {
    const DaemonProcess daemon(withUsers());
    configure("user.ignore: file:/tmp/ignored\n");
    writeFile("/tmp/ignored", "ann");
    chmod("/tmp/ignored", 0666);
    EXPECT_THAT(lookUp("eve"), HasSubstr("sxd"));
    EXPECT_THAT(requestsOf(daemon), HasSubstr("Error in parsing user.ignore because of security"));
    configure("log: trace");
    EXPECT_THAT(lookUp("eve"), HasSubstr("sxd"));
    EXPECT_THAT(requestsOf(daemon),
                AllOf(HasSubstr("\"nsslam_common\""), HasSubstr("user eve is blocking type"),
                      HasSubstr("pw_name: eve, pw_passwd: (hidden), pw_uid: 10001"),
                      HasSubstr("<- _nss_velmorta_core_r, result=NSS_SUCCESS(1)")));
    LogBufferWrite(OpenLog(*readAuditConfiguration()), CLOG_LEVEL_INFO, "beside");
    EXPECT_THAT(requestsOf(daemon), HasSubstr("\"beside\""));
}

// Time goes by at once for whoever has looked at the clock.
class LateClock final : public Clock {
public:
    Monotonic monotonic() const override {
        return Clock::monotonic() + (m_isLate.exchange(true) ? LOOKUP_TIMEOUT - 200ms : 0s);
    }

private:
    mutable std::atomic<bool> m_isLate = false;
};

TEST_F(Lookup, EndsInTimeWhateverTheDaemonDoes) {
    const std::string local = "ann:x:1001:1001:local:/home/ann:/bin/false";
    configure("nss.alt.zone.auditlevel: audit_required\nlog: DEBUG");
    const struct {
        std::vector<std::string> options;
        bool takesAllTheTime;
        std::vector<const char*> queries = {"ann", "1001"};
    } cases[] = {
        {{"--silent"}, true},
        {{"--busy"}, true},
        {{"--delay", "30"}, true},
        {{"--trickle", "0.5"}, true},
        {{"--sign", "required"}, false},
        {{"--cut", "10"}, false},
        {{"--cut", "60"}, false},
        {{"--items", "0"}, false},
        {{"--items", "4"}, false},
        {{"--always", "eve"}, false, {"1001"}},
    };
    for (const auto& c : cases) {
        const DaemonProcess daemon(withUsers(c.options));
        for (const char* query : c.queries) {
            LateClock late;
            // What the daemon does at once must not fail for lack of time.
            if (c.takesAllTheTime) replaceClock(&late);
            const auto start = std::chrono::steady_clock::now();
            EXPECT_EQ(lookUp(query), local) << c.options[0];
            EXPECT_LT(std::chrono::steady_clock::now() - start, 10s) << c.options[0];
            replaceClock(nullptr);
        }
    }
    // Its socket is still there.
    DaemonProcess(withUsers()).stop();
    EXPECT_EQ(lookUp("ann"), local);
    EXPECT_EQ(lookUp("eve"), "-1 EIO") << "nobody said that there is no such user";
}

// Leaves the process room for that many more descriptors.
class DescriptorLimit final {
public:
    explicit DescriptorLimit(int free) {
        getrlimit(RLIMIT_NOFILE, &m_before);
        const int lowestFree = Descriptor(dup(0));
        const rlimit limit{static_cast<rlim_t>(lowestFree + free), m_before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &limit);
    }
    ~DescriptorLimit() { setrlimit(RLIMIT_NOFILE, &m_before); }

private:
    rlimit m_before;
};

TEST_F(Lookup, AuditsCallersWhoLeaveItOneDescriptor) {
    configure("nss.alt.zone.auditlevel: audit_required\nlog: DEBUG");
    const DaemonProcess daemon(withUsers());
    const DescriptorLimit limit(1);
    EXPECT_EQ(lookUp("ann"), "ann:x:1001:1001:sxd:/home/ann:" + std::string(AUDITED));
}

TEST_F(Lookup, TellsAnUnreadablePasswdFileFromAMissingUser) {
    std::filesystem::rename("/etc/passwd", "/etc/passwd.before");
    std::filesystem::create_directory("/etc/passwd");
    EXPECT_EQ(lookUp("ann"), "-1 EIO");
    std::filesystem::remove("/etc/passwd");
}

TEST_F(Lookup, TakesATimeOutOfZeroForNoLimit) {
    configure(
        "nss.alt.zone.auditlevel: audit_required\nlog: DEBUG\nskein.connect.timeout: "
        "0\nskein.timeout: 0");
    const DaemonProcess daemon(withUsers({"--delay", "0.005"}));
    for (int i = 0; i < 20; ++i) ASSERT_EQ(shellOf("ann"), AUDITED);
    EXPECT_THAT(requestsOf(daemon), HasSubstr("getting user profile for user ann"));
}

TEST_F(Lookup, ReportsARefusedConfigurationWhileTheDaemonIsAway) {
    for (const int type : {SOCK_DGRAM, SOCK_STREAM}) {
        const Descriptor log(socket(AF_UNIX, type | SOCK_NONBLOCK, 0));
        const sockaddr_un address{AF_UNIX, "/dev/log"};
        ASSERT_EQ(bind(log, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        listen(log, 1);
        chmod(AUDIT_CONFIGURATION, 0666);
        lookUp("ann");
        chmod(AUDIT_CONFIGURATION, 0644);
        unlink("/dev/log");

        const Descriptor sender(type == SOCK_STREAM ? accept(log, nullptr, nullptr) : dup(log));
        std::string record(1000, '\0');
        record.resize(std::max<ssize_t>(0, recv(sender, record.data(), record.size(), 0)));
        EXPECT_THAT(
            record,
            HasSubstr("ERROR: Error in parsing /etc/velmorta/velmorta.conf because of security"));
        EXPECT_EQ(record.ends_with('\0'), type == SOCK_STREAM);
    }
}

TEST_F(Lookup, AuditsUsersByAllTheirNames) {
    configure("nss.user.override.userlist: eve:audit_required");
    const DaemonProcess daemon(withUsers({"--always", "eve"}));
    for (const char* name : {"eve", "CORP\\eve", "eve.adams@corp.test", "Eve Adams"})
        EXPECT_EQ(lookUp(name), "eve:*:10001:10002:sxd:/home/eve:" + std::string(AUDITED)) << name;
    EXPECT_EQ(lookUp("10002"), "-1 EIO") << "an entry with another uid";
}

TEST_F(Lookup, WritesLinesForThoseWhoParseThem) {
    const auto configuration = readAuditConfiguration();
    AuditContext context;
    InitAuditLevelContext(context, *configuration);
    UserProfile user;
    user.name = "ann";
    user.password = "secret";
    user.uid = user.gid = 7;
    const std::string line = "ann:secret:7:7:::/bin/sh";
    char buffer[64];
    NssLookupRequest request{
        .context = &context, .buffer = buffer, .bufferLength = line.size() + 1};
    EXPECT_EQ(CopyUserDataToResult(request, user, "/bin/sh"), NSS_STATUS_SUCCESS);
    EXPECT_EQ(std::string(buffer), line);
    EXPECT_EQ(request.returnedLength, line.size() + 1);
    request.bufferLength = line.size();
    EXPECT_EQ(CopyUserDataToResult(request, user, "/bin/sh"), NSS_STATUS_TRYAGAIN);
    EXPECT_EQ(request.error, ERANGE);

    request.bufferLength = sizeof buffer;
    request.parse = [](const char* text, size_t length, passwd*, char*, size_t) {
        return text[length - 1] == '\0' && std::string_view(text).ends_with(":/bin/sh") ? 0 : 1;
    };
    EXPECT_EQ(CopyUserDataToResult(request, user, "/bin/sh"), NSS_STATUS_SUCCESS);
    EXPECT_EQ(CopyUserDataToResult(request, user, "/bin/bash"), NSS_STATUS_TRYAGAIN);
    EXPECT_EQ(request.error, ENOENT);
}

TEST_F(Lookup, ReachesOlderDaemons) {
    const auto configuration = readAuditConfiguration();
    AuditContext context;
    InitAuditLevelContext(context, *configuration);
    MsgHandle reply;
    EXPECT_FALSE(PingSxd(context));
    EXPECT_EQ(nSSQueryDaemonByUid(context, 7, reply), SESSION_BAD_HANDLE);
    const DaemonProcess daemon;
    EXPECT_TRUE(PingSxd(context));
    nSSQueryDaemonByName(context, "ann", reply);
}

}  // namespace
