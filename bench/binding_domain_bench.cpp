// A sealed search of 2,500 users beside `ldapsearch` doing the same, with the same ticket,
// controls, filter and pages. Both find the ticket in a cache, connect, log on and read everything.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>

#include "base/binding/ad_binding.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/startup.h"
#include "bench/ratio.h"
#include "safe/clock.h"

namespace {

using namespace zorv;

constexpr char PEOPLE[] = "OU=People,DC=corp,DC=test";
constexpr size_t COUNT = 2500;
constexpr char CACHE[] = "FILE:/tmp/bench.ccache";

void logOn() {
    startLocating();
    KerberosContext context;
    const Logon logon =
        getCredentialsForPrincipal(context, "Administrator@CORP.TEST", getenv("DOMAIN_PASSWORD"));
    storeUserCredentials(context, CACHE, {0, 0, "root"}, *logon.creds);
    setenv("KRB5CCNAME", CACHE, 1);
}

size_t search() {
    ADBinding binding({.domain = "corp.test"}, CACHE);
    return binding.search({.filter = "(objectClass=user)", .base = PEOPLE, .paged = true}).size();
}

bool runLdapsearch(const std::string& scope) {
    const std::string command =
        "exec ldapsearch -Q -LLL -Y GSSAPI -H ldap://dc1.corp.test -E pr=1000/noprompt "
        "-E '!1.2.840.113556.1.4.529' -E 1.2.840.113556.1.4.801=::MAMCAQQ= -b " +
        std::string(PEOPLE) + " -s " + scope +
        " '(&(objectClass=user)(!(|(cn=*\\0ACNF:*)(ou=*\\0ACNF:*))))' >/dev/null";
    return system(command.c_str()) == 0;
}

// The two take turns, so that what else the machine does strikes both.
void sealedSearch(benchmark::State& state) {
    logOn();
    std::chrono::duration<double> own{}, other{}, start{};
    for (auto _ : state) {
        const auto t0 = monotonicNow();
        const size_t count = search();
        const auto t1 = monotonicNow();
        const bool hasWorked = runLdapsearch("sub");
        const auto t2 = monotonicNow();
        if (count != COUNT || !hasWorked || !runLdapsearch("base"))
            return state.SkipWithError("a search has failed");
        own += t1 - t0;
        other += t2 - t1;
        start += monotonicNow() - t2;
        state.SetIterationTime(std::chrono::duration<double>(t1 - t0).count());
    }
    reportRatio("sealed search of 2,500 users beside ldapsearch", own / other, Limit::atMost, 1.1);
    // What that tool takes to start, connect and log on.
    state.counters["ldapsearch_start_ms"] =
        1000 * start.count() / static_cast<double>(state.iterations());
    state.counters["ldapsearch_ms"] =
        1000 * other.count() / static_cast<double>(state.iterations());
}
BENCHMARK(sealedSearch)->UseManualTime()->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
