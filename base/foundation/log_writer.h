// The way of a finished log line: to the log file or the system log, at once or through a thread of
// its own.
#pragma once

#include <string_view>

#include "base/foundation/log_file.h"
#include "base/foundation/logger.h"

namespace zorv {

// Before its first line: a program may log before it has read its configuration.
void configureLog();

// Never throws.
void WriteMessage(int priority, const char* line);

// From here on lines are written by a thread, so that a slow disk or system log doesn't hold up who
// logs. Does nothing when it runs, or when the configuration sets `logger.queue.size` to 0.
void startThread(Logger& logger);
// Returns when all its lines are written.
void stopThread(Logger& logger);

// Sends the lines to that file; to the system log when the path is empty or can't be opened.
void reconfigureDestination(const LogFileSettings& file, bool openSystemLog);

// Writes what is left, and lets go of the file and the system log.
void closeLog();

}  // namespace zorv
