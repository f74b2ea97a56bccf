// Reading a large configuration and a long list, at two sizes each: the time for a byte stays the
// same.
#include <benchmark/benchmark.h>

#include <string>

#include "base/foundation/properties.h"

using namespace zorv;

// Generates configuration text and times how `Properties` deals with it at sizes ten times apart.
// One benchmark parses comments, quotes, backslashes and continued lines; the other times only the
// splitting of one long value. Both report throughput, so a rate that falls at the larger size
// shows a cost growing faster than the input.
static void LoadConfiguration(benchmark::State& state) {
    std::string text;
    for (int i = 0; text.size() < static_cast<size_t>(state.range(0)); ++i) {
        const std::string key = "quorad.test." + std::to_string(i);
        text +=
            "# What " + key + " is for\n" + key + ": \"some  text\", $HOME\\, more \\\n  text\n";
    }
    for (auto _ : state) {
        Properties properties;
        properties.loadText(text);
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(LoadConfiguration)->Arg(1 << 20)->Arg(10 << 20)->Unit(benchmark::kMillisecond);

static void ReadValueList(benchmark::State& state) {
    std::string text = "names:";
    for (int i = 0; i < state.range(0); ++i) text += " \"some name " + std::to_string(i) + "\",";
    Properties properties;
    for (auto _ : state) {
        // The text is loaded anew in every iteration, but with the clock stopped, so parsing stays
        // out of the figure.
        state.PauseTiming();
        properties.loadText(text);
        state.ResumeTiming();
        benchmark::DoNotOptimize(properties.getValueList("names"));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadValueList)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
