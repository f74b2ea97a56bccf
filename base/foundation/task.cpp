#include "base/foundation/task.h"

#include <mutex>
#include <random>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"

namespace zorv {

std::chrono::seconds RandomDelayQueueAble::computeRandomDelay() {
    static std::mutex& mutex = *new std::mutex;
    static int64_t drawnFor = 0;
    static int64_t delay = 0;

    const int64_t interval = Props().getTime(PN::QUEUEABLE_RANDOM_DELAY_INTERVAL, 'm', 0);
    if (interval <= 0) return {};
    const std::lock_guard hold(mutex);
    if (interval != drawnFor) {
        std::random_device source;
        delay = std::uniform_int_distribution<int64_t>(0, interval)(source);
        drawnFor = interval;
    }
    return std::chrono::seconds(delay);
}

}  // namespace zorv
