#include "base/foundation/mutex.h"

#include <cerrno>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("mutex");

void Mutex::lock() {
    if (!isHeldByCaller()) {
        m_mutex.lock();
        setOwner(std::this_thread::get_id());
    }
    ++m_holds;
}

bool Mutex::tryLock() {
    if (!isHeldByCaller()) {
        if (!m_mutex.try_lock()) return false;
        setOwner(std::this_thread::get_id());
    }
    ++m_holds;
    return true;
}

void Mutex::unlock() {
    if (--m_holds > 0) return;
    setOwner(std::thread::id());
    m_mutex.unlock();
}

bool Mutex::wait(Deadline deadline) {
    const int holds = m_holds;
    if (holds > 1)
        LOG(logger, WARN, "Mutex::wait called with lock held recursively: count = %d", holds);
    m_holds = 0;
    setOwner(std::thread::id());

    std::unique_lock held(m_mutex, std::adopt_lock);
    const bool signalled = waitForSignal(m_condition, held, deadline);
    held.release();

    setOwner(std::this_thread::get_id());
    m_holds = holds;
    return signalled;
}

// Counts the calling thread as a waiter while it exists. The owner's recursive locks are not
// counted.
class MaxWaitMutex::Place final {
public:
    explicit Place(MaxWaitMutex& mutex) : m_mutex(mutex) {
        if (mutex.m_maximum == 0 || mutex.isHeldByCaller()) return;
        m_taken = true;
        if (mutex.m_waiters++ < mutex.m_maximum) return;
        --mutex.m_waiters;
        throw TryAgainException("too many clients waiting for mutex (configure more threads?)",
                                EAGAIN);
    }
    ~Place() {
        if (m_taken) --m_mutex.m_waiters;
    }

private:
    MaxWaitMutex& m_mutex;
    bool m_taken = false;
};

void MaxWaitMutex::lock() {
    const Place place(*this);
    Mutex::lock();
}

bool MaxWaitMutex::tryLock() {
    const Place place(*this);
    return Mutex::tryLock();
}

Lock::Lock(Mutex& mutex, std::try_to_lock_t) : m_mutex(mutex), m_locked(mutex.tryLock()) {
    if (!m_locked) throw TryAgainException("Unable to lock the mutex.");
}

void Lock::doLock() {
    if (m_locked) return;
    m_mutex.lock();
    m_locked = true;
}

void Lock::unLock() {
    if (!m_locked) return;
    m_locked = false;
    m_mutex.unlock();
}

}  // namespace zorv
