// Our own processor time for the members of a large group, fetched into an empty cache.

#include <cstdlib>

#include "base/directory/caches.h"
#include "base/dns/test_daemon.h"
#include "base/membership/group_members.h"
#include "base/users/find.h"
#include "bench/ratio.h"
#include "tests/agent_console/stand_in_daemon.h"

using namespace zorv;

static std::string nameOf(int size) { return "crowd" + std::to_string(size); }

static void makeGroup(int size) {
    outputOf(
        VS("(printf 'dn: CN=%1$s,OU=People,DC=corp,DC=test\\nobjectClass: group\\n"
           "sAMAccountName: %1$s\\n'; seq -f 'member: CN=many%%05g,OU=People,DC=corp,DC=test' "
           "%2$d) | $ON_DC1 ldbadd -H /mnt/private/sam.ldb --configfile=/mnt/etc/smb.conf",
           nameOf(size).c_str(), size));
}

static double secondsForMembers(int size) {
    dcCache().flush(ZorvCache::Force::yes);
    const ADObject group = findGroupByADName(nameOf(size));
    const double seconds =
        secondsOf([&] { fetchGroupUsers(group, defaultOps); }, CLOCK_PROCESS_CPUTIME_ID);
    if (group["_Members"].size() != static_cast<size_t>(size)) abort();
    printf("%d members: %.3f s\n", size, seconds);
    return seconds;
}

int main() {
    constexpr int SMALL = 2500, LARGE = 5000;
    makeGroup(SMALL);
    makeGroup(LARGE);
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    double small = 1e99, large = 1e99;
    for (int round = 0; round < 2; ++round) {
        small = std::min(small, secondsForMembers(SMALL));
        large = std::min(large, secondsForMembers(LARGE));
    }
    reportRatio("members of a group of 5,000 beside one of 2,500", large / small, Limit::atMost,
                2.5);
}
