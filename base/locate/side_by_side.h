// Waiting for many peers at once.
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

// How many at most: enough for a site's controllers, and nothing that a firewall would mind.
constexpr size_t SIDE_BY_SIDE = 16;

// Calls `work` with each of the items. When all is done it throws the last exception, if any.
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
    // Signals are for the program's own threads.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    std::vector<std::jthread> others;
    try {
        // This thread takes its turns too.
        while (others.size() + 1 < std::min(std::size(items), SIDE_BY_SIDE))
            others.emplace_back(takeTurns);
    } catch (const std::system_error&) {
        // No more threads to be had: those that there are do it all.
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    takeTurns();
    others.clear();
    if (failure) std::rethrow_exception(failure);
}

}  // namespace zorv
