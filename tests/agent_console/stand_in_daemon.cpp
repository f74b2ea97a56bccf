/*
 * Runs the agent with one thread for each of its two time queues, and turns the asynchronous work
 * of the library into calls that a test can wait for. Work is posted to a queue together with a
 * promise, and the caller blocks until the queue's thread has fulfilled it. The agent must exist
 * before the threads and outlive them, which the order of the members ensures. The blocking calls
 * must not be made from a queue's own thread, since that thread would wait for itself.
 */
#include "tests/agent_console/stand_in_daemon.h"

#include <future>

#include "base/access/ignore_lists.h"
#include "base/accounts/always_permitted.h"
#include "base/agent/agent.h"
#include "base/directory/thread_work.h"
#include "base/directory/forget_domains.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "tests/agent_console/periodic_calls.h"

namespace zorv {

static LogCategory logger("daemon.main");

StandInDaemon::Worker::Worker(std::string queue) : m_queue(std::move(queue)) {
    // The queue is created here, in the constructing thread and before the new one starts, so a
    // task can be posted as soon as the constructor returns.
    m_thread.start(m_queue, [tasks = getTimeQueue(m_queue, /*create=*/true)] {
        // These threads do the background work, so they must not wait for each other's.
        threadWork().isBackgroundThread = true;
        try {
            tasks->run();
        } catch (const QueueInterrupted&) {
            // This is how a queue ends.
        }
    });
}

StandInDaemon::Worker::~Worker() { delRunQueue(m_queue, m_thread); }

// Posts a task that does nothing. When it has run, the queue has got past what was due before it.
void StandInDaemon::Worker::awaitDueTasks() const {
    run("Await", [] {});
}

void StandInDaemon::Worker::run(const char* name, std::function<void()> function) const {
    // The promise is shared because `std::function` needs a copyable callable, and because the
    // task may still be leaving `set_value` when the waiting caller has already returned.
    const auto ended = std::make_shared<std::promise<void>>();
    const auto call = [name, ended, function = std::move(function)] {
        try {
            function();
        } catch (const ZORVException& e) {
            LOG(logger, INFO, "%s has failed: %s", name, e.what());
        }
        ended->set_value();
    };
    // Each task carries its own promise, so it must not be merged with a queued task of the same
    // name, whose end would tell this caller nothing.
    postEvent(name, {}, call, /*deDup=*/false, /*periodic=*/false, m_queue);
    ended->get_future().wait();
}

StandInDaemon::StandInDaemon() : m_agent(ADAgent::getAgent(/*create=*/true, /*daemon=*/true)) {
    m_agent->start();
    // A failure here is only logged, so that a daemon can also be built during an outage.
    try {
        m_agent->updateDomainInfoMap();
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "The domain list could not be loaded: %s", e.what());
    }
    InitAlwaysPermitLoginUsersFile();
    UpdateIgnoreList(IgnoreListUpdate::ifOutdated);
}

StandInDaemon::~StandInDaemon() { m_agent->shutdown(); }

void StandInDaemon::reload() {
    // The file comes first: when it can't be read, the exception leaves the cached settings and
    // the domain data untouched.
    if (!Props().reload()) throw IOException("The configuration file can't be read");
    clearSettingCache();
    ntlmDomainMap().loadDomainsFile();
    forgetClosedDomains();
    UpdateIgnoreList(IgnoreListUpdate::ifOutdated);
}

void StandInDaemon::makePeriodicCalls() const {
    // `run` waits for each call, so the table's order holds even between the two queues.
    for (const PeriodicCall& call : periodicCalls())
        (call.queue == PN::BG_MAIN ? m_main : m_second).run(call.name, call.make);
}

void StandInDaemon::awaitBackgroundWork() const {
    // The longest chain is an ageing pass, a flush, and the work that follows a flush.
    constexpr int LONGEST_CHAIN = 3;
    // Each round empties the main queue and then the second, so work passed from one to the other
    // is met in the same round or the next.
    for (int link = 0; link < LONGEST_CHAIN; ++link) {
        m_main.awaitDueTasks();
        m_second.awaitDueTasks();
    }
}

}  // namespace zorv
