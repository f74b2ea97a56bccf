// Lets one thread at a time do a piece of long work, such as loading something from the directory.
// Unlike a mutex, a gate may be held across network waits and calls into other folders: every wait
// for it has a deadline, and a thread that tries to enter it a second time is refused at once.
//
//   const Gate::Pass pass = gate.enter(deadline);
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "safe/deadline.h"

namespace zorv {

class Gate final {
    struct Leave {
        void operator()(Gate* gate) const { gate->leave(); }
    };

public:
    // The calling thread is inside the gate for as long as its pass lives.
    using Pass = std::unique_ptr<Gate, Leave>;

    // `work` names the work in error messages, such as "loading the zone hierarchy".
    explicit Gate(std::string work) : m_work(std::move(work)) {}

    // Waits until the gate is free, then enters. Throws TimeoutException when the deadline passes
    // first, and TryAgainException when the calling thread is inside already; both have the code
    // IN_PROGRESS.
    [[nodiscard]] Pass enter(Deadline deadline);
    // Enters without waiting. Returns a null pass when any thread is inside, even the calling
    // thread.
    [[nodiscard]] Pass tryEnter();
    // Waits and throws as `enter` does, but doesn't enter.
    void waitUntilFree(Deadline deadline);

    bool isOccupied() const;

private:
    void awaitTurn(std::unique_lock<std::mutex>& held, Deadline deadline);
    void leave();

    const std::string m_work;
    mutable std::mutex m_mutex;
    std::condition_variable m_left;
    std::thread::id m_inside;
};

}  // namespace zorv
