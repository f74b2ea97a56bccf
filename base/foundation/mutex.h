// Mutexes that a thread may take again while it holds them, with a condition to wait for. Where
// neither is needed, use std::mutex.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "safe/deadline.h"

namespace zorv {

// Waits for a signal, which may also come for nothing. False when the deadline passed.
inline bool waitForSignal(std::condition_variable& condition, std::unique_lock<std::mutex>& held,
                          Deadline deadline) {
    if (!deadline.isNever())
        return condition.wait_for(held, deadline.remaining()) == std::cv_status::no_timeout;
    condition.wait(held);
    return true;
}

class Mutex {
public:
    Mutex() = default;
    virtual ~Mutex() = default;
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    virtual void lock();
    // False when another thread holds it.
    virtual bool tryLock();
    void unlock();

    // Gives up all holds of the calling thread, waits for a signal and takes them back. False when
    // the deadline passed. The caller must hold the mutex.
    bool wait(Deadline deadline = Deadline::never());
    void signalOne() { m_condition.notify_one(); }
    void signalAll() { m_condition.notify_all(); }

protected:
    // Relaxed is enough: a thread asks only whether it was the last one to write its own name here.
    bool isHeldByCaller() const {
        return m_owner.load(std::memory_order_relaxed) == std::this_thread::get_id();
    }

private:
    void setOwner(std::thread::id owner) { m_owner.store(owner, std::memory_order_relaxed); }

    std::mutex m_mutex;
    std::condition_variable m_condition;
    std::atomic<std::thread::id> m_owner;
    int m_holds = 0;
};

// Refuses callers instead of letting more than `maximum` of them queue; 0 refuses nobody.
class MaxWaitMutex final : public Mutex {
public:
    explicit MaxWaitMutex(int maximum) : m_maximum(maximum) {}

    // Both throw TryAgainException when too many wait already.
    void lock() override;
    bool tryLock() override;

private:
    class Place;

    const int m_maximum;
    std::atomic<int> m_waiters{0};
};

// Holds a mutex to the end of the scope.
class Lock final {
public:
    explicit Lock(Mutex& mutex) : m_mutex(mutex) { doLock(); }
    // Throws TryAgainException when another thread holds the mutex.
    Lock(Mutex& mutex, std::try_to_lock_t);
    ~Lock() { unLock(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    // For a scope that lets go of the mutex in between.
    void doLock();
    void unLock();

    bool wait(Deadline deadline = Deadline::never()) { return m_mutex.wait(deadline); }
    void signalOne() { m_mutex.signalOne(); }
    void signalAll() { m_mutex.signalAll(); }

private:
    Mutex& m_mutex;
    bool m_locked = false;
};

}  // namespace zorv
