#include "base/foundation/runqueue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/thread.h"

using namespace std::chrono_literals;
using namespace zorv;
using testing::ElementsAre;

namespace {

class Task : public QueueAble {
public:
    Task(std::string key, std::function<void()> work, Clock::Monotonic start = {},
         bool keepsQueued = false)
        : m_key(std::move(key)), m_work(std::move(work)), m_start(start), m_keeps(keepsQueued) {}

    void run() override { m_work(); }
    std::string_view getKey() const override { return m_key; }
    bool allowDeDup() const override { return !m_key.empty(); }
    bool keepQueuedDuplicate(Clock::Monotonic) const override { return m_keeps; }
    Clock::Monotonic getDelay() const override { return m_start; }

private:
    std::string m_key;
    std::function<void()> m_work;
    Clock::Monotonic m_start;
    bool m_keeps;
};

class StoppedClock final : public Clock {
public:
    StoppedClock() { replaceClock(this); }
    ~StoppedClock() { replaceClock(nullptr); }
    Monotonic monotonic() const override {
        advance(leap);
        return Monotonic(m_now.load());
    }
    void advance(std::chrono::nanoseconds by) const { m_now = m_now.load() + by; }

    // By so much time passes whenever somebody looks.
    std::atomic<std::chrono::nanoseconds> leap{0ns};

private:
    mutable std::atomic<std::chrono::nanoseconds> m_now{1h};
};

void serve(Thread& thread, RunQueue& queue) {
    thread.start("consumer", [&queue] {
        try {
            queue.run();
        } catch (const QueueInterrupted&) {
        }
    });
}

}  // namespace

TEST(RunQueue, RunsTasksInOrderAndSurvivesTheirErrors) {
    RunQueue queue("test");
    std::vector<int> ran;
    queue.post(std::make_shared<Task>("", [&] { ran.push_back(1); }));
    queue.post(std::make_shared<Task>("", [] { throw std::runtime_error("broken task"); }));
    queue.post(std::make_shared<Task>("", [&] { ran.push_back(2); }));
    queue.runQueue(Deadline::after(0s));
    EXPECT_THAT(ran, ElementsAre(1, 2));
    EXPECT_TRUE(queue.isEmpty());
}

TEST(RunQueue, OneOfTwoEqualRequestsIsDropped) {
    RunQueue queue("test");
    std::vector<std::string> ran;
    const auto post = [&](const char* key, const char* what, bool keepsQueued) {
        queue.post(std::make_shared<Task>(
            key, [&ran, what] { ran.push_back(what); }, Clock::Monotonic{}, keepsQueued));
    };
    post("replaced", "first", false);
    post("kept", "second", true);
    post("replaced", "third", false);
    post("kept", "fourth", true);
    queue.runQueue(Deadline::after(0s));
    EXPECT_THAT(ran, ElementsAre("second", "third"));
}

TEST(RunQueue, FullQueueHoldsProducersUpUntilItIsServed) {
    RunQueue queue("test", 4);
    const auto nothing = std::make_shared<Task>("", [] {});
    for (int i = 0; i < 4; ++i) queue.post(nothing);
    std::atomic<bool> served{false};
    std::thread producer([&] {
        queue.post(nothing);
        EXPECT_TRUE(served);
    });
    std::this_thread::sleep_for(20ms);
    served = true;
    queue.runQueue(Deadline::after(0s));
    producer.join();
}

TEST(RunQueue, FullQueueRefusesTasksInTheEnd) {
    StoppedClock clock;
    RunQueue queue("test", 4);
    const auto nothing = std::make_shared<Task>("", [] {});
    for (int i = 0; i < 4; ++i) queue.post(nothing);
    clock.leap = 1min;
    try {
        queue.post(nothing);
        FAIL() << "the queue has no limit";
    } catch (const BufferFullException& e) {
        EXPECT_STREQ(e.what(), "runqueue full 4");
    }
}

TEST(RunQueue, ConsumerMayPostToItsFullQueue) {
    RunQueue queue("test", 2);
    int ran = 0;
    const auto counted = std::make_shared<Task>("", [&] { ++ran; });
    queue.post(std::make_shared<Task>("", [&] {
        for (int i = 0; i < 10; ++i) queue.post(counted);
    }));
    queue.runQueue(Deadline::after(0s));
    EXPECT_EQ(ran, 10);
}

TEST(RunQueue, ShutdownRunsEveryTaskThatWasAccepted) {
    for (int round = 0; round < 20; ++round) {
        RunQueue queue("test");
        std::atomic<int> ran{0};
        std::atomic<int> accepted{0};
        Thread consumer;
        serve(consumer, queue);
        std::vector<std::thread> producers;
        for (int i = 0; i < 4; ++i)
            producers.emplace_back([&] {
                try {
                    for (;; ++accepted) queue.post(std::make_shared<Task>("", [&] { ++ran; }));
                } catch (const EndOfFileException&) {
                }
            });
        std::this_thread::sleep_for(2ms);
        queue.shutdown(consumer);
        for (auto& producer : producers) producer.join();
        EXPECT_EQ(ran, accepted);
    }
}

TEST(TimeQueue, RunsTasksByTheirStart) {
    StoppedClock clock;
    TimeQueue queue("test");
    std::vector<std::string> ran;
    const auto post = [&](std::string name, std::chrono::seconds start) {
        queue.post(std::make_shared<Task>(
            "", [&ran, name] { ran.push_back(name); }, monotonicNow() + start));
    };
    post("30", 30s);
    post("10", 10s);
    post("20", 20s);
    post("10 again", 10s);

    queue.runQueue(Deadline::after(0s));
    EXPECT_THAT(ran, ElementsAre());
    clock.advance(20s);
    for (int turn = 0; turn < 4; ++turn) queue.runQueue(Deadline::after(0s));
    EXPECT_THAT(ran, ElementsAre("10", "10 again", "20"));
}

TEST(TimeQueue, RepeatsPeriodicEventsAfterTheirEnd) {
    StoppedClock clock;
    const auto queue = getTimeQueue("events", true);
    int ran = 0;
    ASSERT_TRUE(postEvent(
        "event", 60s,
        [&] {
            ++ran;
            clock.advance(5s);
        },
        true, true, "events"));
    const struct {
        std::chrono::seconds pass;
        int ran;
    } steps[] = {{59s, 0}, {1s, 1}, {59s, 1}, {1s, 2}};
    for (const auto& step : steps) {
        clock.advance(step.pass);
        queue->runQueue(Deadline::after(0s));
        EXPECT_EQ(ran, step.ran);
    }
    Thread none;
    delRunQueue("events", none);
    EXPECT_FALSE(postEvent(
        "event", 1s, [] {}, true, false, "events"));
}

TEST(TimeQueue, AddsTheRandomDelayOfTheProcess) {
    struct Delayed final : RandomDelayQueueAble {
        void run() override {}
    };
    StoppedClock clock;
    TimeQueue queue("test");
    Props().setProperty("queueable.random.delay.interval", "0");
    EXPECT_EQ(Delayed().computeRandomDelay(), 0s);

    Props().setProperty("queueable.random.delay.interval", "10");
    const std::chrono::seconds delay = Delayed().computeRandomDelay();
    EXPECT_GE(delay, 0s);
    EXPECT_LE(delay, 10min);
    const auto task = std::make_shared<Delayed>();
    queue.post(task);
    EXPECT_EQ(task->getDelay(), monotonicNow() + delay);
}

TEST(Queues, AreFoundByNameAndKind) {
    const auto plain = getRunQueue("plain", true);
    const auto timed = getTimeQueue("timed", true);
    EXPECT_EQ(getRunQueue("plain"), plain);
    EXPECT_EQ(getRunQueue("timed"), timed);
    EXPECT_EQ(getTimeQueue("plain"), nullptr);
    EXPECT_EQ(getRunQueue("none"), nullptr);
}

TEST(TimeQueue, LeavesItsBacklogAtTheDeadlineAndAtShutdown) {
    StoppedClock clock;
    TimeQueue queue("timed");
    int done = 0;
    for (int i = 0; i < 6; ++i)
        queue.post(std::make_shared<Task>("", [&] {
            clock.advance(500ms);
            ++done;
        }));
    queue.runQueue(Deadline::after(1s));
    EXPECT_EQ(done, 2);

    Thread consumer;
    consumer.start("consumer", [] {});
    queue.shutdown(consumer);
    EXPECT_EQ(done, 3);
}
