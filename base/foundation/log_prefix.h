#pragma once

#include <ctime>
#include <string>
#include <string_view>

namespace zorv {

// What stands before a line in the log file and in the memory ring: `lead`, the local time, and the
// host, program and process id that were found when this was first called.
std::string formatLogPrefix(std::string_view lead, time_t time);

}  // namespace zorv
