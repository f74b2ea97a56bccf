#include "base/dns/sntp.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <thread>
#include <vector>

#include "base/dns/slots.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;
using std::chrono::duration;

constexpr const char* SERVER = "127.0.0.6";

// A clock that is off, and only remembers how it was to be set.
class WrongClock final : public Clock {
public:
    WrongClock() : m_before(replaceClock(this)) {}
    ~WrongClock() override { replaceClock(m_before); }

    Wall wall() const override { return Clock::wall() + error; }
    int step(const timeval& time) override {
        steps.push_back(time);
        return mayBeSet ? 0 : fail();
    }
    int adjust(timex& adjustment) override {
        if (adjustment.modes == 0) {
            // The kernel trusts whoever set it last.
            if (!slews.empty()) adjustment = slews.back();
            return isKept || !slews.empty() ? TIME_OK : TIME_ERROR;
        }
        if (!mayBeSet) return fail();
        slews.push_back(adjustment);
        return TIME_OK;
    }

    std::chrono::milliseconds error{};
    bool mayBeSet = true;
    bool isKept = false;
    std::vector<timeval> steps;
    std::vector<timex> slews;

private:
    static int fail() {
        errno = EPERM;
        return -1;
    }
    Clock* const m_before;
};

// An SNTP server that tells the right time, after its script has spoiled the answer. It listens at
// another port than 123, which would mean that this host keeps its own time; the packet filter
// leads clients there.
class TimeServer final {
public:
    static constexpr uint16_t PORT = 1123;

    using Spoil = std::function<void(std::string& answer)>;

    explicit TimeServer(
        Spoil spoil = [](std::string&) {}, int answers = 5, uint16_t port = PORT)
        : m_spoil(std::move(spoil)), m_answers(answers) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = inet_addr(SERVER);
        if (bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            throwSystemError("TimeServer");
        m_thread = std::thread([this] { serve(); });
    }
    TimeServer(const TimeServer&) = delete;
    TimeServer& operator=(const TimeServer&) = delete;
    ~TimeServer() {
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
        close(m_stranger);
    }

    std::string request;

private:
    static void putTime(std::string& message, size_t offset) {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        const double seconds = duration<double>(now).count() + 2208988800.0;
        writeUint32BE(&message[offset], static_cast<uint32_t>(static_cast<uint64_t>(seconds)));
        writeUint32BE(&message[offset + 4],
                      static_cast<uint32_t>((seconds - std::floor(seconds)) * 4294967296.0));
    }

    void serve() {
        char buffer[100];
        sockaddr_in client{};
        socklen_t size = sizeof client;
        auto* address = reinterpret_cast<sockaddr*>(&client);
        for (ssize_t got;
             (got = recvfrom(m_socket, buffer, sizeof buffer, 0, address, &size)) > 0;) {
            request.assign(buffer, static_cast<size_t>(got));
            for (int i = 0; i < m_answers; ++i) {
                std::string answer(48, '\0');
                answer[0] = 0x24;  // version 4, server
                answer[1] = 2;     // stratum
                answer.replace(24, 8, request, 40, 8);
                putTime(answer, 32);
                putTime(answer, 40);
                // A stranger is always quicker, with the year 2000.
                std::string stranger = answer;
                writeUint32BE(&stranger[40], 3155673600);
                sendto(m_stranger, stranger.data(), stranger.size(), 0, address, size);
                m_spoil(answer);
                sendto(m_socket, answer.data(), answer.size(), 0, address, size);
            }
        }
    }

    const Spoil m_spoil;
    const int m_answers;
    const int m_socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const int m_stranger = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::thread m_thread;
};

class Sntp : public testing::Test {
protected:
    static void SetUpTestSuite() {
        outputOf(
            VS("nft 'table ip timeserver { chain out { type nat hook output priority -100; "
               "ip daddr %s udp dport 123 dnat to %s:%u; }; }'",
               SERVER, SERVER, TimeServer::PORT));
    }
};

TEST_F(Sntp, ReadsTheTimeOfARealServer) {
    std::ofstream("/tmp/chrony.conf") << "local stratum 8\nallow all\nbindaddress 127.0.0.5\n"
                                         "cmdport 0\nbindcmdaddress /\npidfile /tmp/chrony.pid\n";
    const TestDaemon chronyd(
        {"/usr/sbin/chronyd", "-x", "-n", "-f", "/tmp/chrony.conf", "-u", "root"});
    WrongClock clock;
    clock.error = -1h;
    time_t time = 0;
    for (int i = 0; i < 500 && time == 0; ++i) {
        try {
            time = getNtpTime("127.0.0.5");
        } catch (const BSDSocketsException&) {
            std::this_thread::sleep_for(10ms);
        }
    }
    EXPECT_NEAR(time, ::time(nullptr), 1);
}

TEST_F(Sntp, RefusesWhatIsNoAnswer) {
    const struct {
        const char* what;
        TimeServer::Spoil spoil;
    } cases[] = {
        {"empty", [](std::string& answer) { answer.clear(); }},
        {"too short", [](std::string& answer) { answer.pop_back(); }},
        {"stratum 0", [](std::string& answer) { answer[1] = 0; }},
        {"no times", [](std::string& answer) { answer.replace(32, 16, 16, '\0'); }},
        {"version 2", [](std::string& answer) { answer[0] = 0x14; }},
        {"from a client", [](std::string& answer) { answer[0] = 0x23; }},
        {"to another request", [](std::string& answer) { answer[31] ^= 1; }},
        {"not synchronized", [](std::string& answer) { answer[0] |= '\xC0'; }},
    };
    for (const auto& c : cases) {
        const TimeServer server(c.spoil);
        EXPECT_THROW(getNtpTime(SERVER), SystemException) << c.what;
    }
}

TEST_F(Sntp, PassesOverABadAnswerAndOtherSenders) {
    int count = 0;
    TimeServer server([&](std::string& answer) {
        if (++count == 1) answer[0] = 0;
    });
    EXPECT_NEAR(getNtpTime(SERVER), time(nullptr), 1);
    ASSERT_EQ(server.request.size(), 48U);
    EXPECT_EQ(server.request.substr(0, 40), '\x1b' + std::string(39, '\0'));
}

TEST_F(Sntp, TellsWhyThereIsNoTime) {
    EXPECT_THROW(getNtpTime("no:host"), BadDataException);
    EXPECT_THROW(getNtpTime(SERVER), BSDSocketsException);
    const TimeServer silent([](std::string&) {}, 0);
    EXPECT_THROW(getNtpTime(SERVER, Deadline::after(100ms)), TimeoutException);
}

TEST_F(Sntp, KnowsTheNextEra) {
    const TimeServer server([](std::string& answer) {
        // 100 seconds into the era that begins in February 2036.
        writeUint32BE(&answer[40], 100);
    });
    EXPECT_EQ(getNtpTime(SERVER), 2085978496 + 100);
}

TEST_F(Sntp, SlewsASmallDifferenceAndStepsALargeOne) {
    const TimeServer server;
    const struct {
        std::chrono::milliseconds error;
        bool kept, slews, steps;
    } cases[] = {
        {-200ms, false, true, false}, {400ms, false, true, false},  {-700ms, false, false, true},
        {90min, false, false, true},  {-700ms, true, false, false}, {3s, true, false, true},
        {-60min, true, false, true},
    };
    for (const auto& c : cases) {
        WrongClock clock;
        clock.error = c.error;
        clock.isKept = c.kept;
        setTime(SERVER);
        ASSERT_EQ(clock.slews.size(), c.slews) << c.error.count();
        ASSERT_EQ(clock.steps.size(), c.steps) << c.error.count();
        if (c.slews) {
            EXPECT_NEAR(clock.slews[0].offset, -1000 * c.error.count(), 20000);
            EXPECT_EQ(clock.slews[0].modes,
                      ADJ_OFFSET | ADJ_MAXERROR | ADJ_ESTERROR | ADJ_STATUS | ADJ_MICRO);
            EXPECT_EQ(clock.slews[0].status, STA_PLL);
        }
        if (c.steps) {
            EXPECT_NEAR(clock.steps[0].tv_sec, time(nullptr), 1);
        }
    }
}

TEST_F(Sntp, TellsWhenAClockThatIsFarOffCannotBeSet) {
    const TimeServer server;
    WrongClock clock;
    clock.mayBeSet = false;
    clock.error = 100ms;
    EXPECT_NO_THROW(setTime(SERVER));
    EXPECT_EQ(clock.steps.size(), 1U);
    clock.error = 6s;
    EXPECT_THROW(setTime(SERVER), SystemException);
}

TEST_F(Sntp, SeesOtherTimeClients) {
    WrongClock clock;
    EXPECT_FALSE(isNtpdRunning());
    {
        const TimeServer server([](std::string&) {}, 5, 123);
        EXPECT_TRUE(isNtpdRunning());
    }
    clock.isKept = true;
    EXPECT_TRUE(isNtpdRunning());
}

TEST_F(Sntp, IsNoOtherTimeClientItself) {
    const TimeServer server;
    WrongClock clock;
    clock.error = 200ms;
    for (const size_t slews : {1, 2, 3}) {
        setTime(SERVER);
        EXPECT_EQ(clock.slews.size(), slews);
        EXPECT_FALSE(isNtpdRunning());
    }
}

TEST_F(Sntp, SynchronizesWhenDue) {
    std::vector<std::string> domains;
    domainTimeSlot().fill([&](const std::string& domain) {
        domains.push_back(domain);
        std::optional<Clock::Monotonic> other;
        syncIfScheduled(other);
        EXPECT_FALSE(other);
        return true;
    });
    saveSetting("domain", "a.test", SettingAccess::open);
    std::optional<Clock::Monotonic> last;
    syncIfScheduled(last);
    syncIfScheduled(last);
    EXPECT_THAT(domains, ElementsAre("a.test"));
    for (const bool isKept : {false, true}) {
        WrongClock clock;
        clock.isKept = isKept;
        domains.clear();
        reportWrongClock("other.test");
        syncIfScheduled(last);
        EXPECT_EQ(domains.size(), 0U);
        reportWrongClock("A.TEST");
        syncIfScheduled(last);
        syncIfScheduled(last);
        EXPECT_EQ(domains.size(), !isKept) << "another time client keeps the clock: " << isKept;
    }

    const struct {
        const char* poll;
        std::chrono::seconds since;
        bool due;
    } cases[] = {
        {"", 32760s, false},    {"", 32770s, true},     {"10", 1020s, false},
        {"10", 1030s, true},    {"3", 15s, false},      {"3", 17s, true},
        {"32", 100000h, false}, {"-1", 100000h, false}, {"31", 2147483600s, false},
    };
    for (const auto& c : cases) {
        domains.clear();
        Props().loadText(std::string("quorad.sntp.poll: ") + c.poll + "\n");
        last = monotonicNow() - c.since;
        syncIfScheduled(last);
        EXPECT_EQ(domains.size(), c.due) << c.poll << " " << c.since.count();
    }
    Props().loadText("quorad.sntp.poll:\n");
    // Where time servers are blocked, reports don't lead to a warning each minute.
    int tries = 0;
    domainTimeSlot().fill([&](const std::string&) { return ++tries == 0; });
    const WrongClock clock;
    for (const auto& [since, expected] : {std::pair{0s, 1}, {60s, 1}, {601s, 2}}) {
        last = monotonicNow() - since;
        reportWrongClock("a.test");
        syncIfScheduled(last);
        EXPECT_EQ(tries, expected) << since.count();
    }
    Props().loadText("quorad.sntp.enabled: No\n");
    last.reset();
    syncIfScheduled(last);
    EXPECT_FALSE(last);
}

}  // namespace
}  // namespace zorv
