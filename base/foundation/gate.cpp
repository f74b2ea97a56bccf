#include "base/foundation/gate.h"

#include "base/foundation/exception.h"
#include "base/foundation/mutex.h"
#include "base/foundation/result_codes.h"

namespace zorv {

static const std::thread::id NOBODY;

Gate::Pass Gate::enter(Deadline deadline) {
    std::unique_lock held(m_mutex);
    awaitTurn(held, deadline);
    m_inside = std::this_thread::get_id();
    return Pass(this);
}

Gate::Pass Gate::tryEnter() {
    const std::lock_guard hold(m_mutex);
    if (m_inside != NOBODY) return nullptr;
    m_inside = std::this_thread::get_id();
    return Pass(this);
}

void Gate::waitUntilFree(Deadline deadline) {
    std::unique_lock held(m_mutex);
    awaitTurn(held, deadline);
}

bool Gate::isOccupied() const {
    const std::lock_guard hold(m_mutex);
    return m_inside != NOBODY;
}

void Gate::awaitTurn(std::unique_lock<std::mutex>& held, Deadline deadline) {
    const bool isReentered = m_inside == std::this_thread::get_id();
    while (!isReentered && m_inside != NOBODY && !deadline.hasPassed())
        waitForSignal(m_left, held, deadline);
    if (m_inside == NOBODY) return;
    // Making an exception writes to the log.
    held.unlock();
    if (isReentered) throw TryAgainException("This thread is still " + m_work, result::IN_PROGRESS);
    throw TimeoutException("Another thread is still " + m_work, result::IN_PROGRESS);
}

void Gate::leave() {
    const std::lock_guard hold(m_mutex);
    m_inside = NOBODY;
    m_left.notify_all();
}

}  // namespace zorv
