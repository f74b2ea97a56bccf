// Listings of all users: a warm one of 20,000 beside a plain walk over the same records in Berkeley
// DB, and our own processor time for cold ones of two sizes.

#include <sys/resource.h>

#include "base/directory/caches.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/setting.h"
#include "base/kerberos/test_domain.h"
#include "base/nameservice/session_data.h"
#include "bench/ldap_requests.h"
#include "bench/plain_file.h"
#include "bench/ratio.h"
#include "bench/syncs.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/stand_in_daemon.h"

using namespace zorv;

namespace {

// Those that each sample zone has besides the many.
constexpr int SAMPLE_USERS = 4;

// Passes every user of a new session to `visit`. The count must match exactly: 20,000 expected
// users mean 20,004 listed ones, and any other number throws, so an incomplete listing is not
// timed as a whole one.
template <class Visit>
void listUsers(int expected, const Visit& visit) {
    SessionData session;
    int count = 0;
    for (ADObject user(nullptr); !(user = session.nextItem(DSObjectType_User)).isNull(); ++count)
        visit(user);
    if (count != expected + SAMPLE_USERS)
        throw NotFoundException(VS("%d users were listed", count));
}

// Formatting the entry is part of the measured work, though its text is dropped.
void listPasswd(int expected) { listUsers(expected, passwdEntry); }

// Flushes first, so that each call starts cold. The clock adds up the processor time of all
// threads of this process and leaves out waiting for the server. 5,000 requests for 2,500 users
// are printed as 2.00.
double secondsForColdListing(int users) {
    dcCache().flush(ZorvCache::Force::yes);
    const int before = ldapRequests;
    const double seconds = secondsOf([&] { listPasswd(users); }, CLOCK_PROCESS_CPUTIME_ID);
    printf("cold listing of %d users: %.2f s, %.2f LDAP requests per user\n", users, seconds,
           static_cast<double>(ldapRequests - before) / users);
    return seconds;
}

// The best of three, so that other work on the machine matters little.
double bestColdListing(int users) {
    return std::min(
        {secondsForColdListing(users), secondsForColdListing(users), secondsForColdListing(users)});
}

void measureWarmListing() {
    constexpr int USERS = 20'000;
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    // Set to zero after the start-up work, so that only the cold listing counts. That listing also
    // fills the cache for the warm ones below.
    syncs = 0;
    secondsForColdListing(USERS);
    reportRatio("syncs for 100 users of a cold listing", syncs * 100.0 / USERS, Limit::atMost, 1);
    // Everything from here to the last report has to be answered without a single LDAP request:
    // the listings, the copying and the timed runs.
    const int before = ldapRequests;
    listPasswd(USERS);
    // On Linux `ru_maxrss` is the peak in kilobytes, hence the division by 1024. It is read before
    // the plain files are opened, so that their memory does not count.
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    reportRatio("megabytes of the process that has listed 20,000 users", usage.ru_maxrss / 1024.0,
                Limit::atMost, 200);

    // The index leads from the Unix name to the GUID, the other file from the GUID to the
    // serialized user. The plain walk thus makes one further fetch for each name.
    PlainFile index("/tmp/plain.idx"), records("/tmp/plain.cache");
    listUsers(USERS, [&](const ADObject& user) {
        index.put(user.getString("_UnixName"), user.guid().bytes());
        records.put(user.guid().bytes(), user.getSerialized());
    });
    const auto ours = [] { listPasswd(USERS); };
    const auto plain = [&] {
        index.forEachValue([&](std::string_view guid) { records.get(guid); });
    };
    // This ratio is only printed; the limit is on the requests.
    const double ratio = timeRatio(ours, plain, 5, CLOCK_THREAD_CPUTIME_ID);
    printf("warm listing of 20,000 users: %.3f s, %.1f times a plain Berkeley DB walk\n",
           secondsOf(ours, CLOCK_THREAD_CPUTIME_ID), ratio);
    reportRatio("LDAP requests of warm listings", ldapRequests - before, Limit::atMost, 0);
}

// Gives some of the many users a profile in the RFC 2307 zone.
void addProfiles(int first, int last) {
    // Both ends are included: 1 and 2500 give "many00001" with the number 100001 up to "many02500"
    // with 102500. A number must not be added twice, since its entry would exist already.
    inDirectory(VS("numbers = range(%d, %d + 1)", first, last) + R"py(
from samba.dcerpc.security import dom_sid
from samba.ndr import ndr_unpack
sam.transaction_start()
for number in numbers:
    name = "many%05d" % number
    sid = sam.search(expression="sAMAccountName=" + name, attrs=["objectSid"])[0]["objectSid"][0]
    sam.add({"dn": "CN=%s,CN=Users,CN=rfc2307,OU=Zones,DC=corp,DC=test" % name,
             "objectClass": ["serviceConnectionPoint", "posixAccount"],
             "displayName": "$ZorvUserVersion3", "uid": name, "uidNumber": str(100000 + number),
             "gidNumber": "21001", "unixHomeDirectory": "/home/" + name, "loginShell": "/bin/sh",
             "keywords": ["parentLink:%s" % ndr_unpack(dom_sid, sid), "unix_enabled:True"]})
sam.transaction_commit()
)py");
}

void compareColdListings() {
    constexpr int SMALL = 2500, LARGE = 5000;
    outputOf("$JOIN_ZONE rfc2307");
    // Settings remembered from the former zone must be gone before the daemon starts.
    clearSettingCache();
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    addProfiles(1, SMALL);
    const double small = bestColdListing(SMALL);
    // Adds just the second half, 2501 to 5000, to the profiles already there.
    addProfiles(SMALL + 1, LARGE);
    // Twice the users should take about twice the time. The limit of 2.5 leaves room for noise,
    // while a cost growing with the square would give about 4.
    reportRatio("cold listing of 5,000 users beside one of 2,500", bestColdListing(LARGE) / small,
                Limit::atMost, 2.5);
}

}  // namespace

// The order matters: the second measurement joins a zone with at most 5,000 of the many users,
// where a listing of 20,000 would throw.
int main() {
    measureWarmListing();
    compareColdListings();
}
