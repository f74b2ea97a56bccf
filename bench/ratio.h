// Comparisons of our code with a yardstick, both measured in the same run. `./dev bench` collects
// the lines that `reportRatio` prints into the table that it ends with.
#pragma once

#include <time.h>

#include <algorithm>
#include <cstdio>
#include <string>

enum class Limit { atMost, atLeast };

inline void reportRatio(const std::string& name, double ratio, Limit kind, double limit) {
    printf("ratio: %s: %.2f (%s %g)\n", name.c_str(), ratio,
           kind == Limit::atMost ? "at most" : "at least", limit);
    fflush(stdout);
}

// The seconds that `work` takes. With CLOCK_PROCESS_CPUTIME_ID that is our own processor time.
template <class Work>
double secondsOf(Work&& work, clockid_t clock = CLOCK_MONOTONIC) {
    timespec start, end;
    clock_gettime(clock, &start);
    work();
    clock_gettime(clock, &end);
    return static_cast<double>(end.tv_sec - start.tv_sec) +
           static_cast<double>(end.tv_nsec - start.tv_nsec) / 1e9;
}

// How many times as long `ours` takes as `yardstick`. They run in turns and the best run of each
// counts, so that other work on the machine matters little.
template <class Ours, class Yardstick>
double timeRatio(Ours&& ours, Yardstick&& yardstick, int rounds = 5,
                 clockid_t clock = CLOCK_MONOTONIC) {
    double bestOurs = 1e99, bestYardstick = 1e99;
    for (int round = 0; round < rounds; ++round) {
        bestOurs = std::min(bestOurs, secondsOf(ours, clock));
        bestYardstick = std::min(bestYardstick, secondsOf(yardstick, clock));
    }
    return bestOurs / bestYardstick;
}
