// A counting semaphore. It limits the number of separate connections that the paged searches of one
// binding use at a time.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/foundation/mutex.h"

namespace zorv {

class PagingSlots final {
public:
    explicit PagingSlots(int count) : m_free(count) {}

    // Takes a slot. Returns false when none became free before the deadline.
    bool acquire(Deadline deadline) {
        std::unique_lock held(m_mutex);
        while (m_free == 0)
            if (!waitForSignal(m_released, held, deadline)) return false;
        --m_free;
        return true;
    }

    void release() {
        const std::lock_guard hold(m_mutex);
        ++m_free;
        m_released.notify_all();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_released;
    int m_free;
};

}  // namespace zorv
