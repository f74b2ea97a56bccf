// What a site with 10,000 users in one group costs the agent in round trips, since its controllers
// may be far away, and in memory.

#include <fstream>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/kerberos/test_domain.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/session_data.h"
#include "base/rights/reload.h"
#include "bench/ratio.h"
#include "bench/round_trips.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/stand_in_daemon.h"

using namespace zorv;

namespace {

// Fills the test domain with one large group and then counts what the agent asks of the directory.
// The first measurement looks the group up while an allowed group is configured; the second joins
// another zone, loads the roles and lists all users. Both read a running counter before and after
// a step and report the difference, so background work has to be waited for before a count begins.
// A shifted clock makes cached answers old without any waiting, which shows the cost of a refresh.
constexpr int CROWD = 10'000;
// Longer than any answer stays fresh.
constexpr std::chrono::minutes CACHE_AGE{61};

void require(bool condition, const char* what) {
    if (!condition) throw NotFoundException(what);
}

// Makes the group "crowd", a Unix group of the zone "classic". Its users have profiles and a role
// in the zone "global", the topmost of four levels.
void makeCrowd() {
    // Needs `SOURCE` in the environment. The script from the source tree comes first, since the
    // lines below use names it has to supply, such as `add` and `zone_dn`, and `CROWD` is passed
    // in between. Users are sorted by name, so their numbers run from 100000 to 109999 in that
    // order. All entries go into one transaction.
    inDirectory(readFile(getenv("SOURCE") + std::string("/tests/directory/store_editor.py")) +
                VS("\nCROWD = %d", CROWD) + R"py(
from samba.dcerpc.security import dom_sid
from samba.ndr import ndr_unpack
# Without these options the time grows with the square of the number of entries.
sam = SamDB("/mnt/private/sam.ldb", session_info=system_session(), lp=LoadParm("/mnt/etc/smb.conf"),
            options=["batch_mode:1", "transaction_index_cache_size:200000"])

def accounts(expression):
    found = sam.search(expression=expression, attrs=["sAMAccountName", "objectSid"])
    return sorted((str(account["sAMAccountName"]), ndr_unpack(dom_sid, account["objectSid"][0]))
                  for account in found)

sam.transaction_start()
users = accounts("(sAMAccountName=many*)")[:CROWD]
add("CN=crowd,OU=People,DC=corp,DC=test", "group", sAMAccountName="crowd",
    member=["CN=%s,OU=People,DC=corp,DC=test" % name for name, sid in users])
for name, sid in accounts("(sAMAccountName=crowd)"):
    add("CN=crowd,CN=Groups," + zone_dn("classic"), "serviceConnectionPoint",
        displayName="$ZorvGroupVersion2", keywords=["parentLink:%s" % sid, "gid:29999"])
for number, (name, sid) in enumerate(users):
    add("CN=%s,CN=Users,%s" % (name, zone_dn("global")), "serviceConnectionPoint",
        displayName="$ZorvUserVersion4",
        keywords=["parentLink:%s" % sid, "login:" + name, "uid:%d" % (100000 + number),
                  "gid:40001", "home:/home/" + name, "shell:/bin/sh", "gecos:-"])
assign("global", "login-crowd", "role-login", "ptype=g", ["crowd"])
touch("global")
sam.transaction_commit()
)py");
}

// Members are separated by commas, so 10,000 of them make 9,999 commas. A partial answer would
// look cheap and therefore throws.
void lookUpCrowd() {
    const std::string entry = groupEntryByName("crowd");
    require(std::ranges::count(entry, ',') == CROWD - 1, "not all members were found");
}

// The first two numbers of `statm` are the total and the resident size in pages: 25,600 resident
// pages of 4,096 bytes come to 100 megabytes.
double residentMegabytes() {
    long total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return static_cast<double>(resident * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

void measureGroup() {
    // Written and loaded before the daemon is made, so that it starts with the allowed group
    // configured.
    writeFile("/etc/velmorix/velmorix.conf", "pam.allow.groups: company\n");
    Props().reload();
    ShiftedClock clock;
    const StandInDaemon daemon;
    // Waiting here keeps the requests of the daemon's start out of the count below.
    daemon.awaitBackgroundWork();
    require(!groupEntryByName("company").empty(), "the allowed group was not found");

    int before = roundTrips();
    lookUpCrowd();
    reportRatio("round trips of a look-up of a group of 10,000, with pam.allow.groups",
                roundTrips() - before, Limit::atMost, 400);

    clock.advance(CACHE_AGE);
    lookUpCrowd();
    // Read once the look-up has returned, so that its own searches stay out of the printed number.
    // That number has no limit; it is for information.
    before = ldapRequests;
    daemon.awaitBackgroundWork();
    printf("searches of its refresh in the background: %d\n", ldapRequests - before);
    reportRatio("resident megabytes after that group was fetched on two threads",
                residentMegabytes(), Limit::atMost, 120);
}

// Walks one new session to its null end. The zone has users besides the crowd, so even exactly
// 10,000 would be too few.
void listUsers() {
    SessionData session;
    int count = 0;
    while (!session.nextItem(DSObjectType_User).isNull()) ++count;
    require(count > CROWD, "not all users were listed");
}

void measureFourLevels() {
    outputOf("$JOIN_ZONE web");
    // Drops settings remembered from before the zone was joined, ahead of the daemon's start.
    clearSettingCache();
    ShiftedClock clock;
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    // Emptied after the start-up work has ended, since that work could fill the cache again and
    // make the load of the roles look cheaper.
    dcCache().flush(ZorvCache::Force::yes);

    int before = ldapRequests;
    const auto loaded = sam::loadSamAndReload({.force = true, .reloadFromAD = true});
    require(loaded == sam::LoadResult::installed, "the roles were not loaded");
    reportRatio("searches of a load of the roles for a group of 10,000", ldapRequests - before,
                Limit::atMost, 1500);

    // A new count, so that the searches for the roles are not charged to the listing.
    before = ownRoundTrips();
    listUsers();
    reportRatio("round trips for which the first listing waits, four levels",
                ownRoundTrips() - before, Limit::atMost, 100);
    // The users' groups are fetched now, with a Kerberos exchange for each.
    daemon.awaitBackgroundWork();

    clock.advance(CACHE_AGE);
    // Unlike the count after the group's look-up, this one includes the listing's own searches
    // besides those in the background. One search for each user would make 10,000, far over the
    // limit, so the refresh has to ask for many users at a time.
    before = ldapRequests;
    listUsers();
    daemon.awaitBackgroundWork();
    // Shows that the refresh did take place: a low count would mean nothing if the list had been
    // left stale.
    require(checkSearchMarker(DSObjectType_User) == MarkerStatus::Valid, "the list is not fresh");
    reportRatio("searches of the refresh of 10,000 unchanged users, four levels",
                ldapRequests - before, Limit::atMost, 1500);
}

}  // namespace

// The crowd has to exist before either measurement, and the second leaves the machine joined to
// another zone, so it comes last.
int main() {
    makeCrowd();
    measureGroup();
    measureFourLevels();
}
