// Delivers formatted log lines to the log file or to syslog, either directly or through a
// background thread.
#pragma once

#include <string_view>

#include "base/foundation/log_file.h"
#include "base/foundation/logger.h"

namespace zorv {

// Loads the configuration, which chooses the log's destination, unless that has happened. The
// logger calls this before each line, since a program may log before it has read its configuration.
void configureLog();

// Delivers one line with the syslog priority `priority`. Never throws.
void WriteMessage(int priority, const char* line);

// Starts the background thread that writes the lines, so that a slow disk or syslog doesn't hold up
// the threads that log. Does nothing when the thread runs already, or when `logger.queue.size` is
// 0. Messages about the start go to `logger`.
void startThread(Logger& logger);
// Stops the background thread, and returns when all queued lines are written.
void stopThread(Logger& logger);

// Sends the lines to the file `file.path`, or to syslog when the path is empty or can't be opened.
// `openSystemLog` says whether `openlog` is called in that case.
void reconfigureDestination(const LogFileSettings& file, bool openSystemLog);

// Writes the remaining lines, and closes the log file and syslog.
void closeLog();

}  // namespace zorv
