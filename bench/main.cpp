// Runs a program's benchmarks and then reports its comparisons.
#include <benchmark/benchmark.h>

#include <map>

#include "bench/comparison.h"

namespace {

// Keeps the best time of each benchmark.
class Reporter final : public benchmark::ConsoleReporter {
public:
    Reporter() : ConsoleReporter(OO_None) {}

    // Prints as usual and then notes the times, which `report` needs after all benchmarks have
    // run.
    void ReportRuns(const std::vector<Run>& runs) override {
        ConsoleReporter::ReportRuns(runs);
        for (const Run& run : runs) {
            m_hasFailed |= run.error_occurred;
            const std::string& kind = run.aggregate_name;
            // An empty name marks a single run. Other aggregates are left out, above all the
            // deviation: 2 ms of it would pass for the best time.
            if (run.error_occurred || !(kind.empty() || kind == "median" || kind == "min"))
                continue;
            // Built from function and arguments alone, because the full name also carries suffixes
            // such as "/real_time" that a `Comparison` does not mention.
            std::string name = run.run_name.function_name;
            if (!run.run_name.args.empty()) name += "/" + run.run_name.args;
            // The time comes in the unit of the benchmark: 250 ms divided by 1,000 makes 0.25 s,
            // so benchmarks with different units can be compared.
            const double seconds =
                run.GetAdjustedRealTime() / benchmark::GetTimeUnitMultiplier(run.time_unit);
            double& best = m_seconds.try_emplace(name, seconds).first->second;
            best = std::min(best, seconds);
        }
    }

    void report(const Comparison& c) const {
        // A benchmark that was filtered out or has failed leaves no time, and its comparison is
        // skipped.
        if (!m_seconds.contains(c.ours) || !m_seconds.contains(c.yardstick)) return;
        const double ratio = m_seconds.at(c.ours) / m_seconds.at(c.yardstick);
        // For a lower limit the ratio is turned round to compare speeds: 2 s beside 4 s is 0.5 in
        // time and 2 in speed.
        reportRatio(c.name, c.kind == Limit::atMost ? ratio : 1 / ratio, c.kind, c.limit);
    }

    bool hasFailed() const { return m_hasFailed; }

private:
    std::map<std::string, double> m_seconds;
    bool m_hasFailed = false;
};

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 2;
    Reporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    // The list was filled before `main` began, by the constructors of the global comparisons.
    for (const Comparison* comparison : Comparison::all()) reporter.report(*comparison);
    return reporter.hasFailed() ? 1 : 0;
}
