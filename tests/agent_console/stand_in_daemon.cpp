#include "tests/agent_console/stand_in_daemon.h"

#include <future>

#include "base/agent/agent.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("daemon.main");

StandInDaemon::Worker::Worker(std::string queue) : m_queue(std::move(queue)) {
    m_thread.start(m_queue, [tasks = getTimeQueue(m_queue, /*create=*/true)] {
        try {
            tasks->run();
        } catch (const QueueInterrupted&) {
            // This is how a queue ends.
        }
    });
}

StandInDaemon::Worker::~Worker() { delRunQueue(m_queue, m_thread); }

void StandInDaemon::Worker::awaitDueTasks() const {
    const auto reached = std::make_shared<std::promise<void>>();
    postEvent(
        "Await", {}, [reached] { reached->set_value(); }, /*deDup=*/false, /*periodic=*/false,
        m_queue);
    reached->get_future().wait();
}

StandInDaemon::StandInDaemon() : m_agent(ADAgent::getAgent(/*create=*/true, /*daemon=*/true)) {
    m_agent->start();
    try {
        m_agent->updateDomainInfoMap();
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "The domain list could not be loaded: %s", e.what());
    }
}

StandInDaemon::~StandInDaemon() { m_agent->shutdown(); }

void StandInDaemon::awaitBackgroundWork() const {
    // The longest chain is an ageing pass, a flush, and the work that follows a flush.
    constexpr int LONGEST_CHAIN = 3;
    for (int link = 0; link < LONGEST_CHAIN; ++link) {
        m_main.awaitDueTasks();
        m_second.awaitDueTasks();
    }
}

}  // namespace zorv
