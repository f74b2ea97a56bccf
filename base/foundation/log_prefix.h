#pragma once

#include <ctime>
#include <string>
#include <string_view>

namespace zorv {

// The prefix of a line in the log file and in the memory ring: `lead`, the local time, the host
// name, the program name and the process id. The last three are fixed by the first call, so a
// daemon must fork before it logs.
std::string formatLogPrefix(std::string_view lead, time_t time);

}  // namespace zorv
