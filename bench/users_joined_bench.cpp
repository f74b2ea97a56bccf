// The look-up of a cached user by name, up to the finished passwd line, beside the two plain
// fetches from Berkeley DB that it needs: the name's GUID, and the GUID's record. And the LDAP
// requests of look-ups that the cache can't answer.
#include <random>

#include "base/directory/caches.h"
#include "bench/ldap_requests.h"
#include "bench/plain_file.h"
#include "bench/ratio.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace {

using namespace zorv;

constexpr int USERS = 20'000;

void printColdCost(const char* command, const std::function<std::string()>& lookUp) {
    const int before = ldapRequests;
    if (lookUp().empty()) abort();
    printf("cold look-up, %s: %d LDAP requests\n", command, ldapRequests - before);
}

ADObject likeThis(const ADObject& model, const std::string& name, int number) {
    const ADObject user = model.clone();
    SID sid = model.sid();
    sid.setRid(100'000 + number);
    user.setSID(sid.toMSString());
    user.setGuid(Guid::generate());
    user.setIndexed(false);
    user["_dn"] = "CN=" + name + ",OU=Staff,DC=corp,DC=test";
    user["_Uid"] = 100'000 + number;
    for (const char* attribute : {"_UnixName", "sAMAccountName", "cn"}) user[attribute] = name;
    return user;
}

}  // namespace

int main() {
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    printColdCost("first user", [] { return passwdEntryByName("ann"); });
    printColdCost("user by name", [] { return passwdEntryByName("bob"); });
    printColdCost("user by uid", [] { return passwdEntry(findUserByUID(10003)); });
    printColdCost("group with members", [] { return groupEntryByName("admins"); });

    PlainFile index("/tmp/plain.idx"), records("/tmp/plain.cache");
    std::vector<std::string> names;
    const ADObject model = findUserByName("ann");
    for (int i = 0; i < USERS; ++i) {
        const ADObject user = likeThis(model, names.emplace_back(VS("many%05d", i)), i);
        dcCache().store(user);
        index.put(names.back(), user.guid().bytes());
        records.put(user.guid().bytes(), user.getSerialized());
    }
    std::shuffle(names.begin(), names.end(), std::mt19937());

    const int requestsBefore = ldapRequests;
    const auto ours = [&] {
        for (const std::string& name : names)
            if (passwdEntryByName(name).empty()) abort();
    };
    const auto plain = [&] {
        for (const std::string& name : names) records.get(index.get(name));
    };
    const double ratio = timeRatio(ours, plain, 7, CLOCK_THREAD_CPUTIME_ID);
    printf("cached look-up: %.1f microseconds\n",
           secondsOf(ours, CLOCK_THREAD_CPUTIME_ID) / USERS * 1e6);
    reportRatio("cached user by name / two Berkeley DB fetches", ratio, Limit::atMost, 5);
    reportRatio("LDAP requests of cached look-ups", ldapRequests - requestsBefore, Limit::atMost,
                0);
}
