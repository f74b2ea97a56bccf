// Does for the library what the daemon does: owns the agent, and serves its two time queues. It has
// no schedules, so nothing ages or is refreshed unless somebody asks for it.
#pragma once

#include <memory>
#include <string>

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

    // Returns when both queues have run the tasks that are due, and those that these have queued.
    void awaitBackgroundWork() const;

private:
    class Worker final {
    public:
        explicit Worker(std::string queue);
        ~Worker();
        void awaitDueTasks() const;

    private:
        const std::string m_queue;
        Thread m_thread;
    };

    std::unique_ptr<ADAgent> m_agent;
    const Worker m_main{"bg-MAIN"};
    const Worker m_second{"bg-SECOND"};
};

}  // namespace zorv
