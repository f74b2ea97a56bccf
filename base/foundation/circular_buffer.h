// The latest log lines of this process, in one piece of memory where a debugger or a core dump
// shows them: each begins with "_cbuf ", and "_cbuf_END__" follows the newest.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "base/foundation/logger.h"

namespace zorv {

class CircularBuffer final {
public:
    // The program allows the buffer; the configuration or `init` then starts it.
    void activate(bool allowed);
    bool isActivated() const;

    // Makes the buffer, in the size that the configuration asks for, unless it is there. False when
    // it isn't activated or there is no memory. The reasons go to `logger`.
    bool init(Logger& logger);

    void append(std::string_view line);
    std::string contents() const;

private:
    mutable std::mutex m_mutex;
    bool m_activated = false;
    std::string m_memory;
    size_t m_position = 0;
};

CircularBuffer& getCircularBuffer();

inline void activateCircularBuffer(bool allowed) { getCircularBuffer().activate(allowed); }
// Sets the lowest level that reaches the buffer, and starts it when `enable` is set.
void reconfigureCircularBuffer(bool enable, std::string_view levelName);

}  // namespace zorv
