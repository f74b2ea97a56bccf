// Exchanges that run side by side, while the checks that need them report one after the other.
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

// Work that starts now. Its diagnostics are indented as those of this thread are.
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
        // Deferred when no more threads can be had.
        m_outcome = std::async(std::launch::async | std::launch::deferred, run).share();
    }

    // Waits for the result. What the work had to tell is told then.
    const Result& get() const {
        constexpr std::chrono::milliseconds SPINNER_INTERVAL{200};
        while (m_outcome.wait_for(SPINNER_INTERVAL) == std::future_status::timeout) spinnerStep();
        const Outcome& outcome = m_outcome.get();
        tellAgain(outcome.diagnostics);
        return outcome.result;
    }

    // Returns when the work has ended, but after `time` at the latest.
    void waitFor(std::chrono::milliseconds time) const { m_outcome.wait_for(time); }

private:
    struct Outcome {
        Result result;
        std::string diagnostics;
    };
    std::shared_future<Outcome> m_outcome;
};

// Work for one item after the other, begun for some of them before it is their turn.
template <class Item, class Start>
class WorkAhead final {
public:
    WorkAhead(const std::vector<Item*>& items, Start start) : m_items(items), m_start(start) {}

    // What `start` has returned for the next item.
    auto next() {
        // Nobody takes offence at so many hosts being asked at once.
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
