#include "base/rights/time_box.h"

#include <ctime>
#include <string>

namespace zorv::sam {
namespace {

constexpr int SECONDS_PER_HOUR = 3600;
constexpr int HOURS_PER_WEEK = 7 * 24;

tm localTime(int64_t time) {
    const time_t seconds = time;
    tm local{};
    localtime_r(&seconds, &local);
    return local;
}

}  // namespace

std::string_view allHours() {
    static const auto& timeBox = *new std::string(TIME_BOX_SIZE, '\xff');
    return timeBox;
}

bool timeBoxAllows(std::string_view timeBox, int64_t time) {
    if (timeBox.empty()) return true;
    const tm local = localTime(time);
    // A byte holds eight hours. Sunday begins with byte 1; byte 0 is Saturday from 16:00 on.
    const size_t byte = (3 * local.tm_wday + local.tm_hour / 8 + 1) % TIME_BOX_SIZE;
    return byte < timeBox.size() && (timeBox[byte] >> local.tm_hour % 8 & 1) != 0;
}

std::optional<int64_t> nextTimeBoxChange(std::string_view timeBox, int64_t time) {
    if (timeBox.empty()) return std::nullopt;
    const bool allowed = timeBoxAllows(timeBox, time);
    const tm local = localTime(time);
    int64_t hour = time - local.tm_min * 60 - local.tm_sec;
    // A week in which summer time ends has one hour more.
    for (int i = 0; i < HOURS_PER_WEEK; ++i) {
        hour += SECONDS_PER_HOUR;
        if (timeBoxAllows(timeBox, hour) != allowed) return hour;
    }
    return std::nullopt;
}

}  // namespace zorv::sam
