// Does for the library what the daemon does: owns the agent, serves its two time queues, and makes
// the calls that the library expects. It has no schedules, so nothing ages or is refreshed unless
// somebody asks for it.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/foundation/config_keys.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/thread.h"

namespace zorv {

class ADAgent;

class StandInDaemon final {
public:
    // Creates and starts the agent, and lets it load its domain list. Without a controller the
    // agent is partially started.
    StandInDaemon();
    // Shuts the agent down, waits for the tasks that are running, and destroys the agent.
    ~StandInDaemon();

    // Reads the configuration and the settings again. Throws IOException when the configuration
    // file can't be read; the old configuration then stays.
    static void reload();
    // Makes each of `periodicCalls` once, on its queue, and returns when all have ended. A call
    // that fails is logged.
    void makePeriodicCalls() const;

    // Returns when both queues have run the tasks that are due, and those that these have queued.
    void awaitBackgroundWork() const;

private:
    class Worker final {
    public:
        explicit Worker(std::string queue);
        ~Worker();
        void awaitDueTasks() const;
        // Has the queue run the function, and returns when it has ended.
        void run(const char* name, std::function<void()> function) const;

    private:
        const std::string m_queue;
        Thread m_thread;
    };

    std::unique_ptr<ADAgent> m_agent;
    const Worker m_main{PN::BG_MAIN};
    const Worker m_second{PN::BG_SECOND};
};

}  // namespace zorv
