#include "base/cache/no_cache_mode.h"

#include <atomic>
#include <chrono>

#include "base/cache/cache_file.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

namespace {

LogCategory logger("base.nocachemode");

constexpr std::chrono::minutes PAUSE{1};
constexpr Clock::Monotonic NOT_OFF = Clock::Monotonic::min();
constexpr Clock::Monotonic FOR_GOOD = Clock::Monotonic::max();

constinit std::atomic<Clock::Monotonic> offUntil{NOT_OFF};

bool isOff(Clock::Monotonic until) { return until != NOT_OFF && monotonicNow() < until; }

}  // namespace

void NoCacheMode::set() {
    Clock::Monotonic until = offUntil;
    while (until != FOR_GOOD && !offUntil.compare_exchange_weak(until, monotonicNow() + PAUSE)) {
    }
    LOG(logger, WARN, "Disabling the agent directory cache");
}

void NoCacheMode::reset() {
    const bool disabled = Props().getBool(PN::QUORAD_CACHE_DISABLE, false);
    if (isOff(offUntil.exchange(disabled ? FOR_GOOD : NOT_OFF)) != disabled)
        LOG(logger, INFO, "%s the agent directory cache", disabled ? "Disabling" : "Enabling");
}

bool NoCacheMode::isSet() { return isOff(offUntil) || !ownsCacheFiles(); }

}  // namespace zorv
