// Runs network probes in parallel, while the checks that use their results still report in order.
#pragma once

#include <chrono>
#include <deque>
#include <future>
#include <string>
#include <utility>
#include <vector>

#include "preflint/diagnostics.h"
#include "preflint/signals_blocked.h"
#include "preflint/test.h"

namespace preflint {

// Runs a function in a thread of its own, starting at once. The function's diagnostics are held
// back until `get`, and are indented as they would be in the creating thread.
template <class Result>
class Background final {
public:
    template <class Work>
    explicit Background(Work work) {
        const auto run = [work = std::move(work), indentation = Indentation::current()] {
            const Indentation asThere(indentation - Indentation::current());
            KeptDiagnostics diagnostics;
            Result result = work();
            return Outcome{std::move(result), diagnostics.take()};
        };
        const SignalsBlocked inThatThread;
        // When no thread can be created, the work is deferred and runs inside `get`.
        m_outcome = std::async(std::launch::async | std::launch::deferred, run).share();
    }

    // Waits for the result, turning the spinner meanwhile, and prints the work's diagnostics.
    const Result& get() const {
        constexpr std::chrono::milliseconds SPINNER_INTERVAL{200};
        while (m_outcome.wait_for(SPINNER_INTERVAL) == std::future_status::timeout) spinnerStep();
        const Outcome& outcome = m_outcome.get();
        tellAgain(outcome.diagnostics);
        return outcome.result;
    }

    // Waits until the work has ended, but no longer than `time`.
    void waitFor(std::chrono::milliseconds time) const { m_outcome.wait_for(time); }

private:
    struct Outcome {
        Result result;
        std::string diagnostics;
    };
    std::shared_future<Outcome> m_outcome;
};

// Calls `start` for each of `items` in order, up to ten items ahead of the one that the caller
// takes.
template <class Item, class Start>
class WorkAhead final {
public:
    WorkAhead(const std::vector<Item*>& items, Start start) : m_items(items), m_start(start) {}

    // Returns the result of `start` for the next item. Call it once for each item.
    auto next() {
        // Few enough hosts at once that the probes don't look like a network scan.
        constexpr size_t AT_ONCE = 10;
        for (; m_begun.size() < AT_ONCE && m_next < m_items.size(); ++m_next)
            m_begun.push_back(m_start(*m_items[m_next]));
        auto work = std::move(m_begun.front());
        m_begun.pop_front();
        return work;
    }

private:
    const std::vector<Item*>& m_items;
    Start m_start;
    size_t m_next = 0;
    std::deque<std::invoke_result_t<Start, Item&>> m_begun;
};

}  // namespace preflint
