// A comparison of two benchmarks of one program, reported as `reportRatio` does once both have run.
//
//   const Comparison FETCH{"fetch beside the plain call", "Fetch", "FetchPlain",
//   Limit::atMost, 1.3};
#pragma once

#include <string>
#include <vector>

#include "bench/ratio.h"

struct Comparison {
    // `ours` and `yardstick` are the names of benchmarks with their arguments, "Fetch/2000". An
    // upper limit is on the ratio of their times, a lower limit on the ratio of their speeds.
    Comparison(std::string name, std::string ours, std::string yardstick, Limit kind, double limit)
        : name(name), ours(ours), yardstick(yardstick), kind(kind), limit(limit) {
        all().push_back(this);
    }

    static std::vector<const Comparison*>& all() {
        static std::vector<const Comparison*> comparisons;
        return comparisons;
    }

    const std::string name, ours, yardstick;
    const Limit kind;
    const double limit;
};
