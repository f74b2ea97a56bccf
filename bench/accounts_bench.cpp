// How the time for rewriting the account files grows with the number of accounts: from the zone's
// profiles and roles to three new files, in which half of the managed users were before.
#include <sys/mman.h>
#include <sys/wait.h>

#include <fstream>

#include "base/accounts/lock_set.h"
#include "base/accounts/writers.h"
#include "base/accounts/zone_accounts.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"
#include "bench/ratio.h"

namespace {

using namespace zorv;

constexpr int GROUP_SIZE = 20;

class Host final {
public:
    explicit Host(int accounts) {
        for (int i = 0; i < accounts; ++i) {
            const std::string name = VS("managed%05d", i);
            if (i % GROUP_SIZE == 0) {
                add(m_profiles.groups, VS("team%05d", i), 100'000 + i);
                m_roles.groups.insert(VS("team%05d", i));
            }
            m_profiles.groups.profiles.back()["_Members"] += name;
            add(m_profiles.users, name, 200'000 + i);
            if (i % 2 == 0) continue;
            m_passwd += name + VS(":x:%d:100::/tmp:/bin/old\n", 200'000 + i);
            m_shadow += name + ":!HASH:1::::::\n";
        }
    }

    void rewrite() const {
        std::ofstream(PASSWD_PATH) << m_passwd;
        std::ofstream(SHADOW_PATH) << m_shadow;
        std::ofstream(GROUP_PATH) << "root:x:0:\n";

        AccountFileLockSet locks;
        if (!locks.acquireAll()) abort();
        const LocalAccountFiles files(LocalAccountFiles::Shadow::yes);
        const UserChanges changes =
            updateLocalFiles(files, selectZoneAccounts(m_profiles, m_roles, files), {true, true})
                .changes;
        if (changes.added.size() + changes.unlocked.size() != m_profiles.users.profiles.size())
            abort();
    }

private:
    static void add(ProfileList& list, const std::string& name, int id) {
        const ADObject& profile = list.profiles.emplace_back();
        profile["_UnixName"] = name;
        profile["_Uid"] = id;
        profile["_Gid"] = id;
        profile["_HomeDirectory"] = "/tmp";
        profile["_LoginShell"] = "/bin/sh";
        profile["_State"] = 1;
        list.complete = true;
    }

    ZoneProfiles m_profiles;
    sam::LocalAccountAssignments m_roles;
    std::string m_passwd = "root:x:0:0:::\n";
    std::string m_shadow = "root:*:1::::::\n";
};

// Each rewrite has a new process. In a shared one, the smaller would run in the memory that the
// larger has already got from the system.
double secondsOfRewrite(int accounts) {
    static auto* const seconds = static_cast<double*>(
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    if (fork() == 0) {
        Props();
        ReconfigureLevels({{"logger.destination", "/tmp/accounts.log"}});
        const Host host(accounts);
        *seconds = secondsOf([&] { host.rewrite(); }, CLOCK_PROCESS_CPUTIME_ID);
        _exit(0);
    }
    int status = 0;
    if (wait(&status) < 0 || status != 0) abort();
    return *seconds;
}

}  // namespace

int main() {
    double half = 1e99, whole = 1e99;
    for (int round = 0; round < 5; ++round) {
        half = std::min(half, secondsOfRewrite(10'000));
        whole = std::min(whole, secondsOfRewrite(20'000));
    }
    printf("rewriting 20,000 accounts: %.2f s of processor time\n", whole);
    reportRatio("rewriting 20,000 accounts / 10,000", whole / half, Limit::atMost, 2.5);
}
