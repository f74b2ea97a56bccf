// The memory ring: the latest log lines of this process, kept in one block of memory where a
// debugger or a core dump shows them. Each line begins with "_cbuf ", and "_cbuf_END__" follows the
// newest line.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "base/foundation/logger.h"

namespace zorv {

class CircularBuffer final {
public:
    // Allows or forbids the ring. An allowed ring starts with `init`, or when the configuration is
    // loaded with `logger.memory.enabled` set.
    void activate(bool allowed);
    bool isActivated() const;

    // Allocates `logger.memory.bufsize` kilobytes and starts the ring, unless it runs already.
    // Returns false when the ring isn't activated or there is no memory. Its messages go to
    // `logger`.
    bool init(Logger& logger);

    // Adds a line, overwriting the oldest lines when the ring is full. Does nothing before `init`.
    void append(std::string_view line);
    // A copy of the ring's whole memory.
    std::string contents() const;

private:
    mutable std::mutex m_mutex;
    bool m_activated = false;
    std::string m_memory;
    size_t m_position = 0;
};

CircularBuffer& getCircularBuffer();

inline void activateCircularBuffer(bool allowed) { getCircularBuffer().activate(allowed); }
// Sets the lowest log level that reaches the ring, and starts the ring when `enable` is set. Only
// logs a warning when the ring isn't activated.
void reconfigureCircularBuffer(bool enable, std::string_view levelName);

}  // namespace zorv
