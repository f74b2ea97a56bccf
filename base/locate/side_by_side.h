// Runs work in parallel threads, to wait for many peers at once.
#pragma once

#include <signal.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace zorv {

// The most threads at a time: enough for a site's controllers, and too few to alarm a firewall.
constexpr size_t SIDE_BY_SIDE = 16;

// Calls `work` with each of the `items`, in parallel. When all calls have ended, it throws the last
// exception that one of them threw, if any.
template <class Items, class Work>
void sideBySide(Items&& items, const Work& work) {
    std::atomic<size_t> next{0};
    std::mutex mutex;
    std::exception_ptr failure;
    const auto takeTurns = [&] {
        for (size_t i; (i = next++) < std::size(items);) {
            try {
                work(items[i]);
            } catch (...) {
                const std::lock_guard hold(mutex);
                failure = std::current_exception();
            }
        }
    };
    // The new threads block all signals, which are meant for the program's own threads.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    std::vector<std::jthread> others;
    try {
        // The calling thread works too.
        while (others.size() + 1 < std::min(std::size(items), SIDE_BY_SIDE))
            others.emplace_back(takeTurns);
    } catch (const std::system_error&) {
        // No more threads can be started, so the existing ones do all the work.
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    takeTurns();
    others.clear();
    if (failure) std::rethrow_exception(failure);
}

}  // namespace zorv
