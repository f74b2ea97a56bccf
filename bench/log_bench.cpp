// What a log call costs: below its level, and written to a file.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include "base/foundation/log_config.h"
#include "base/foundation/log_writer.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

using namespace zorv;

namespace {

// Sends one and the same line through `LOG`, below the level in force and then into a temporary
// file. The file is used with two settings of the flush frequency, ten lines and one. `LogFile`
// directs the log there for the length of a benchmark; its destructor first takes the settings
// back and then deletes the file.
LogCategory logger("bench");

class LogFile final {
public:
    explicit LogFile(const char* linesHeldBack) {
        Props();
        ReconfigureLevels(
            {{"logger.destination", PATH}, {"logger.file.flush.frequency", linesHeldBack}});
    }
    ~LogFile() {
        ReconfigureLevels({});
        unlink(PATH);
    }

private:
    static constexpr const char* PATH = "/tmp/log_bench.log";
};

void disabledCall(benchmark::State& state) {
    for (auto _ : state) LOG(logger, DEBUG, "%s has %d entries", "a cache", 42);
}
BENCHMARK(disabledCall)->Threads(1)->Threads(4);

void enabledCall(benchmark::State& state, const char* linesHeldBack) {
    const LogFile file(linesHeldBack);
    for (auto _ : state) LOG(logger, INFO, "%s has %d entries", "a cache", 42);
}
BENCHMARK_CAPTURE(enabledCall, ten_lines_a_write, "10");
BENCHMARK_CAPTURE(enabledCall, each_line_written, "1");

}  // namespace
