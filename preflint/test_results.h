// For tests: what checks have reported, in a form that is easy to compare.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/foundation/text.h"
#include "preflint/test.h"

namespace preflint {

// Runs `checks` and returns "ID description|Warning|comment|comment" for each test that they
// report.
inline std::vector<std::string> resultsOf(const std::function<void()>& checks) {
    constexpr const char* WORDS[] = {"Pass", "Note", "Warning", "Failed"};
    const size_t before = recordedTests().size();
    checks();
    std::vector<std::string> results;
    for (size_t i = before; i < recordedTests().size(); ++i) {
        const TestResult& test = recordedTests()[i];
        std::vector<std::string> parts{test.id + " " + test.description,
                                       WORDS[static_cast<int>(test.state)]};
        parts.insert(parts.end(), test.comments.begin(), test.comments.end());
        results.push_back(zorv::joinStrings(parts, "|"));
    }
    return results;
}

}  // namespace preflint
