#include "base/foundation/mutex.h"

#include <gtest/gtest.h>

#include <future>
#include <vector>

#include "base/foundation/exception.h"

using namespace std::chrono_literals;
using namespace zorv;

namespace {

// What another thread finds when it tries the mutex.
bool isFree(Mutex& mutex) {
    return std::async(std::launch::async,
                      [&] {
                          const bool taken = mutex.tryLock();
                          if (taken) mutex.unlock();
                          return taken;
                      })
        .get();
}

void waitFor(const auto& condition) {
    while (!condition()) std::this_thread::sleep_for(1ms);
}

}  // namespace

TEST(Mutex, IsHeldUntilTheLastHoldEnds) {
    Mutex mutex;
    Lock outer(mutex);
    {
        const Lock inner(mutex);
        EXPECT_FALSE(isFree(mutex));
    }
    EXPECT_FALSE(isFree(mutex));
    outer.unLock();
    EXPECT_TRUE(isFree(mutex));
}

TEST(Mutex, WaitGivesUpNestedHoldsAndTakesThemBack) {
    Mutex mutex;
    bool ready = false;
    Lock outer(mutex);
    Lock inner(mutex);
    std::thread other([&] {
        Lock held(mutex);
        ready = true;
        held.signalAll();
    });
    while (!ready) EXPECT_TRUE(inner.wait(Deadline::after(10s)));
    other.join();

    inner.unLock();
    EXPECT_FALSE(isFree(mutex));
    outer.unLock();
    EXPECT_TRUE(isFree(mutex));
}

TEST(Mutex, WaitEndsAtTheDeadline) {
    Mutex mutex;
    Lock lock(mutex);
    EXPECT_FALSE(lock.wait(Deadline::after(5ms)));
    EXPECT_FALSE(isFree(mutex));
}

TEST(Mutex, NonBlockingLockThrowsWhenTaken) {
    Mutex mutex;
    const Lock lock(mutex);
    std::thread([&] { EXPECT_THROW(Lock(mutex, std::try_to_lock), TryAgainException); }).join();
    EXPECT_NO_THROW(Lock(mutex, std::try_to_lock));
}

TEST(MaxWaitMutex, RefusesWhoWouldQueueBeyondTheLimit) {
    MaxWaitMutex mutex(2);
    Lock owner(mutex);
    std::vector<std::thread> waiting;
    std::atomic<int> served{0};
    for (int i = 0; i < 2; ++i)
        waiting.emplace_back([&] {
            for (bool taken = false; !taken;) try {
                    const Lock lock(mutex);
                    taken = true;
                    ++served;
                } catch (const TryAgainException&) {
                    // The probe below had the place.
                }
        });
    waitFor([&] {
        return std::async(std::launch::async,
                          [&] {
                              try {
                                  return mutex.tryLock();
                              } catch (const TryAgainException& e) {
                                  return e.rc() == EAGAIN;
                              }
                          })
            .get();
    });
    EXPECT_NO_THROW(Lock{mutex}) << "the owner's own holds need no place";
    owner.unLock();
    for (auto& thread : waiting) thread.join();
    EXPECT_EQ(served, 2);
    EXPECT_TRUE(isFree(mutex));
}
