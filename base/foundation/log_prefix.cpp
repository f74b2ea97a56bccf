/*
 * Builds the start of a log line from a time formatted at each call and an origin text computed
 * once per process.
 */
#include "base/foundation/log_prefix.h"

#include <unistd.h>

#include "base/foundation/process.h"

namespace zorv {

namespace {

std::string shortHostName() {
    char name[64];
    if (gethostname(name, sizeof name) != 0) return "NOHOSTNAME";
    // A name that was cut short may lack its terminator.
    name[sizeof name - 1] = 0;
    const std::string_view whole(name);
    return std::string(whole.substr(0, whole.find('.')));
}

}  // namespace

std::string formatLogPrefix(std::string_view lead, time_t time) {
    // Never destroyed, so that lines logged during exit can still use it.
    static const std::string& origin = *new std::string(
        " " + shortHostName() + " " + processName() + "[" + std::to_string(getpid()) + "]: ");
    tm local{};
    localtime_r(&time, &local);
    char shown[64];
    const size_t length = strftime(shown, sizeof shown, "%F %T %z", &local);
    return std::string(lead).append(shown, length).append(origin);
}

}  // namespace zorv
