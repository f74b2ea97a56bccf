// A long hard day of the whole agent. Eight threads look up, list, ask for rights and log on, while
// the directory changes, every age passes, tickets run out, the machine's password changes,
// controllers go away and the disk fills.

#include <malloc.h>
#include <sys/mount.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <shared_mutex>
#include <thread>

#include "base/agent/agent.h"
#include "base/agent/machine_password.h"
#include "base/domains/joined_domain.h"
#include "base/kerberos/machine_credentials.h"
#include "base/membership/group_members.h"
#include "base/nameservice/session_data.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"
#include "tests/directory/store_editor.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

constexpr int THREADS = 8;

// The directory goes through numbered versions. In version N, ann's home is /day/N. In odd versions
// dee is one of the developers, and eve has a role.
void writeVersion(int version) {
    editZones(VS(R"py(
N = %d
replace("CN=ann@corp.test,CN=Users," + zone_dn("web"), "keywords",
        [word for word in map(str, sam.search("CN=ann@corp.test,CN=Users," + zone_dn("web"))[0]["keywords"])
         if not word.startswith("home:")] + [f"home:/day/{N}"])
replace(find("developers"), "member", [find(name) for name in ["bob", "cy"] + ["dee"] * (N %% 2)])
if N %% 2:
    assign("web", "day", "role-login", "ptype=u", ["eve"])
elif N:
    remove(defined("day"))
touch("web"))py",
                 version));
}

void replicate(const std::string& to, const std::string& from) {
    outputOf("for try in $(seq 20); do samba-tool drs replicate " + to + ".corp.test " + from +
             ".corp.test DC=corp,DC=test -U CORP/Administrator%$DOMAIN_PASSWORD && break; sleep 1; "
             "done 2>&1");
}

// The versions that an answer may come from.
struct Versions {
    int oldest;
    int newest;

    bool allow(bool isOdd) const { return oldest != newest || isOdd == (newest % 2 == 1); }
};

// Each question returns what it heard, and `isTrue` judges that.
struct Question {
    const char* name;
    std::string (*ask)();
    bool (*isTrue)(const std::string& answer, Versions versions);
    bool needsController = false;
};

std::string homeOfAnn() {
    const ADObject ann = findUserByUnixName("ann");
    return isUsable(ann) && ann.getInt("_Uid", 0) == 30001 ? ann.getString("_HomeDirectory")
                                                           : "nobody";
}

std::string developers() {
    const ADObject group = findGroupByGID(42002, PrivateGroups::include);
    if (!isUsable(group)) return "no group";
    if (!checkMembershipRefresh(group, defaultOps))
        throw BaseException("The members cannot be looked up", result::NETWORK_ERROR);
    Texts members = valuesIn(group, "_Members");
    std::ranges::sort(members);
    return joinComma(members);
}

std::string allUsers() {
    SessionData session;
    Texts names;
    for (ADObject user(nullptr); !(user = session.nextItem(DSObjectType_User)).isNull();)
        if (user.hasValue("_UnixName")) names.push_back(user.getString("_UnixName"));
    std::ranges::sort(names);
    return joinComma(names);
}

std::string rightsOfEve() {
    return sam::GetSysRights(ADObject("CN=eve,OU=Staff,DC=corp,DC=test")) ? "role" : "none";
}

std::string logOnBob() {
    ADObject bob = findUserByName("bob");
    getPlainTextUser("bob", SAMPLE_PASSWORD, bob);
    return logOn("cooper", "wrong") == 0 ? "any password" : "only his own";
}

constexpr Question QUESTIONS[] = {
    {"user", homeOfAnn,
     [](const std::string& home, Versions versions) {
         const int version = home.starts_with("/day/") ? std::stoi(home.substr(5)) : -1;
         return version >= versions.oldest && version <= versions.newest;
     }},
    {"members", developers,
     [](const std::string& members, Versions versions) {
         return (members == "bob, cooper" && versions.allow(false)) ||
                (members == "bob, cooper, dee" && versions.allow(true));
     }},
    {"listing", allUsers,
     [](const std::string& names, Versions) { return names == "ann, bob, cooper, dee"; }},
    {"rights", rightsOfEve,
     [](const std::string& rights, Versions versions) { return versions.allow(rights == "role"); }},
    {"logon", logOnBob,
     [](const std::string& result, Versions) { return result == "only his own"; }, true},
};

struct Footprint {
    long descriptors = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    // 0 under the sanitizers, which have their own allocator.
    size_t memory = mallinfo2().uordblks;
};

class LongDay : public SampleAgentTest {
protected:
    LongDay() {
        outputOf("cp -a /var/velmorix /tmp/kept");
        EXPECT_EQ(mount("tmpfs", "/var/velmorix", "tmpfs", 0, "size=64m,mode=755"), 0);
        outputOf("cp -a /tmp/kept/. /var/velmorix");
    }
    ~LongDay() override {
        m_clients.clear();
        stopAgent();
    }

    void startClients() {
        for (int first = 0; first < THREADS; ++first)
            m_clients.emplace_back([this, first](const std::stop_token& stop) {
                for (size_t i = first; !stop.stop_requested(); ++i) {
                    ask(QUESTIONS[i % std::size(QUESTIONS)]);
                    std::this_thread::sleep_for(100ms);
                }
            });
    }

    // Returns when about every client has had every question answered, or refused, once more.
    void letThemAsk() {
        const Deadline deadline = Deadline::after(4min);
        for (const size_t goal = m_asked + THREADS * std::size(QUESTIONS); m_asked < goal;
             std::this_thread::sleep_for(20ms))
            ASSERT_FALSE(deadline.hasPassed()) << "The clients hang";
    }

    // Holds the clients back while it lives.
    auto pause() {
        const std::lock_guard first(m_turn);
        return std::unique_lock(m_running);
    }

    // No operation is under way meanwhile, since its deadline would pass with the clock.
    void letAllAgesPass() {
        const auto paused = pause();
        awaitBackgroundWork();
        m_clock.advance(2h);
    }

    void keepUp() {
        makePeriodicCalls();
        awaitBackgroundWork();
    }

    void changeDirectory() {
        writeVersion(++m_newest);
        if (m_areBothUp) replicate("dc2", "dc1");
        letThemAsk();
    }

    // From here on, only the newest version is true and no question may fail. An expired answer may
    // be served once more while it is renewed in the background.
    void catchUp() {
        letAllAgesPass();
        keepUp();
        letThemAsk();
        {
            const auto paused = pause();
            awaitBackgroundWork();
            m_oldest = m_newest.load();
            m_trouble = Trouble::none;
        }
        letThemAsk();
    }

    static void shortenMachineTicket() {
        const auto joined = joinedDomain();
        KerberosContext context = cloneAgentContext();
        getMachineCredsToCCache(context, joined->ccacheName,
                                parsePrincipal(context, "host1$@CORP.TEST"), 130s);
    }

    enum class Trouble {
        none,
        // Only what needs a controller may fail.
        outage,
        // What is under way when a controller goes may fail, and so may what a full disk keeps
        // back.
        anything,
    };

    ShiftedClock m_clock;
    std::atomic<Trouble> m_trouble = Trouble::none;
    bool m_areBothUp = true;

private:
    void ask(const Question& question) {
        m_turn.lock();
        const std::shared_lock running(m_running);
        m_turn.unlock();
        const int oldest = m_oldest;
        try {
            const std::string answer = question.ask();
            EXPECT_TRUE(question.isTrue(answer, {oldest, m_newest}))
                << question.name << " \"" << answer << "\" in versions " << oldest << " to "
                << m_newest;
        } catch (const ZORVException& e) {
            EXPECT_TRUE(m_trouble == Trouble::anything ||
                        (m_trouble == Trouble::outage && question.needsController))
                << question.name << " failed in version " << m_newest << ": " << e.what();
        }
        ++m_asked;
    }

    std::atomic<int> m_oldest = 0, m_newest = 0;
    std::atomic<size_t> m_asked = 0;
    // Clients pass `m_turn` one by one, so that they can't keep `pause` waiting for ever.
    std::mutex m_turn;
    std::shared_mutex m_running;
    std::vector<std::jthread> m_clients;
};

TEST_F(LongDay, LeavesEveryAnswerTrue) {
    joinZone("web");
    // The clock that the agent would set is that of the whole machine.
    configure("quorad.sntp.enabled: false");
    writeVersion(0);
    replicate("dc2", "dc1");
    startAgent();
    startClients();
    changeDirectory();
    catchUp();
    const Footprint morning = (pause(), Footprint());

    // The controllers take a ticket with less than two minutes left for expired.
    shortenMachineTicket();
    std::this_thread::sleep_for(11s);
    changeDirectory();

    // Until it has replicated, the other controller's tickets for this host have the old key.
    changePassword("Another.password.1", UseKrbCache::yes);
    replicate("dc2", "dc1");
    catchUp();

    for (const char* name : {"DC1", "DC2"}) {
        SCOPED_TRACE(name);
        changeDirectory();
        m_trouble = Trouble::anything;
        stopController(name);
        catchUp();
        startController(name);
    }

    catchUp();
    m_trouble = Trouble::anything;
    stopController("DC1");
    stopController("DC2");
    letThemAsk();
    letAllAgesPass();
    m_trouble = Trouble::outage;
    letThemAsk();
    m_trouble = Trouble::anything;
    goOnline();
    changeDirectory();
    catchUp();

    m_trouble = Trouble::anything;
    for (std::ofstream ballast("/var/velmorix/ballast");
         ballast << std::string(4096, 'x') << std::flush;) {
    }
    changeDirectory();
    letAllAgesPass();
    keepUp();
    letThemAsk();
    std::filesystem::remove("/var/velmorix/ballast");
    catchUp();

    const Footprint evening = (pause(), Footprint());
    // Paged searches keep up to five connections of their own for each of the two bindings.
    EXPECT_LE(evening.descriptors, morning.descriptors + 10);
    EXPECT_LE(evening.memory, morning.memory + (4 << 20));
}

}  // namespace
}  // namespace zorv
