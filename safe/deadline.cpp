/*
 * Keeps an end point on the monotonic clock and derives each wait from it, with the clock's
 * maximum standing for "never".
 */
#include "safe/deadline.h"

#include <algorithm>
#include <limits>

Deadline Deadline::after(std::chrono::nanoseconds length) {
    const auto now = monotonicNow();
    // Compares by subtraction, since `now + length` could overflow.
    if (length >= Clock::Monotonic::max() - now) return never();
    return Deadline(now + std::max(length, std::chrono::nanoseconds::zero()));
}

std::chrono::nanoseconds Deadline::remaining() const {
    if (isNever()) return std::chrono::nanoseconds::max();
    return std::max<std::chrono::nanoseconds>(m_end - monotonicNow(), std::chrono::nanoseconds(0));
}

int Deadline::pollTimeout() const {
    if (isNever()) return -1;
    // Rounding down would turn the last 0.4 ms into 0 and make a polling caller spin.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(remaining()).count();
    return static_cast<int>(std::min<long long>(left, std::numeric_limits<int>::max()));
}

Deadline Deadline::within(std::chrono::nanoseconds length) const {
    return std::min(*this, after(length));
}
