// A search of 2,500 entries beside `ldapsearch` doing the same, with the same filter and pages. The
// last line is what `ldapsearch` takes to start and connect, for one entry.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>

#include "base/ldap/ldap_binding.h"
#include "base/ldap/test_slapd.h"
#include "bench/comparison.h"

namespace {

using namespace zorv;

// Times whole searches by `LDAPBinding` and by `ldapsearch` against one test server that all
// benchmarks share. Each run makes its own connection, and the tool's runs also include starting a
// process. A third benchmark reads only the base entry, which shows how much of the tool's time is
// not the search. `SEARCH` names the two benchmarks whose times are compared after the run.
constexpr int USERS = 2500;
constexpr char SERVER[] = "127.0.0.1";
constexpr char BASE[] = "ou=many,dc=example,dc=test";

// Whichever benchmark runs first starts the server, which then lives until the program ends.
void startServer() { static const TestSlapd server(USERS, SERVER); }

void ownSearch(benchmark::State& state) {
    startServer();
    for (auto _ : state) {
        // A new binding in each iteration, so that connecting counts here as it does for the tool.
        LDAPBinding binding;
        binding.openConnection(SERVER);
        if (binding.search({.filter = "(sn=*)", .base = BASE, .paged = true}).size() != USERS)
            state.SkipWithError("entries are missing");
    }
}

void runLdapsearch(benchmark::State& state, const std::string& options) {
    startServer();
    // With `exec` the shell turns into `ldapsearch` instead of starting a further process and
    // waiting for it.
    const std::string command = std::string("exec ldapsearch -x -LLL -H ldap://") + SERVER +
                                " -b " + BASE + " " + options +
                                " '(&(sn=*)(!(|(cn=*\\0ACNF:*)(ou=*\\0ACNF:*))))' >/dev/null";
    for (auto _ : state)
        if (system(command.c_str()) != 0) state.SkipWithError("ldapsearch failed");
}

void ldapsearch(benchmark::State& state) { runLdapsearch(state, "-E pr=500/noprompt"); }
void ldapsearchStart(benchmark::State& state) { runLdapsearch(state, "-s base"); }

// Five repetitions of ten searches. Only aggregates are reported, so the comparison rests on the
// median.
void compare(benchmark::internal::Benchmark* search) {
    search->Iterations(10)->Repetitions(5)->ReportAggregatesOnly()->UseRealTime()->Unit(
        benchmark::kMillisecond);
}
BENCHMARK(ownSearch)->Apply(compare);
BENCHMARK(ldapsearch)->Apply(compare);
BENCHMARK(ldapsearchStart)->Apply(compare);

const Comparison SEARCH{"search of 2,500 entries beside ldapsearch", "ownSearch", "ldapsearch",
                        Limit::atMost, 1.1};

}  // namespace
