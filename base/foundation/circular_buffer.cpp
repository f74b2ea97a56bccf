#include "base/foundation/circular_buffer.h"

#include <algorithm>
#include <new>

#include "base/foundation/config_keys.h"
#include "base/foundation/log_prefix.h"
#include "base/foundation/properties.h"
#include "safe/clock.h"

namespace zorv {

namespace {

constexpr std::string_view LEAD = "_cbuf ";
constexpr std::string_view END_MARK = "\n_cbuf_END__\n";
constexpr size_t LONGEST_PREFIX = 256;
constexpr size_t LONGEST_RECORD = 1023;
constexpr int DEFAULT_KILOBYTES = 128;
constexpr int LEAST_KILOBYTES = 10;
constexpr int MOST_KILOBYTES = 64 << 10;

}  // namespace

void CircularBuffer::activate(bool allowed) {
    const std::lock_guard hold(m_mutex);
    m_activated = allowed;
}

bool CircularBuffer::isActivated() const {
    const std::lock_guard hold(m_mutex);
    return m_activated;
}

bool CircularBuffer::init(Logger& logger) {
    if (!isActivated()) {
        LOG(logger, WARN, "CircularBuffer.init() -  not activated");
        return false;
    }
    const int kilobytes = std::clamp(Props().getInt(PN::LOGGER_MEMORY_BUFSIZE, DEFAULT_KILOBYTES),
                                     LEAST_KILOBYTES, MOST_KILOBYTES);
    bool made = false;
    try {
        const std::lock_guard hold(m_mutex);
        made = m_memory.empty();
        if (made) m_memory.assign(size_t{1024} * kilobytes, 0);
    } catch (const std::bad_alloc&) {
        return false;
    }
    Logger::enableRing();
    LOG(logger, INFO, "CircularBuffer.init() - %s",
        made ? "initialized and enabled" : "already initialized");
    return true;
}

void CircularBuffer::append(std::string_view line) {
    const std::lock_guard hold(m_mutex);
    if (m_memory.empty()) return;
    std::string record = formatLogPrefix(LEAD, wallSeconds()).substr(0, LONGEST_PREFIX);
    record.append(line.substr(0, LONGEST_RECORD - record.size()));
    if (m_memory.size() - m_position < record.size() + END_MARK.size()) {
        std::fill(m_memory.begin() + m_position, m_memory.end(), ' ');
        m_position = 0;
    }
    m_memory.replace(m_position, record.size(), record);
    m_memory.replace(m_position + record.size(), END_MARK.size(), END_MARK);
    // The next record takes the place of the mark, behind its newline.
    m_position += record.size() + 1;
}

std::string CircularBuffer::contents() const {
    const std::lock_guard hold(m_mutex);
    return m_memory;
}

CircularBuffer& getCircularBuffer() {
    static CircularBuffer& buffer = *new CircularBuffer;
    return buffer;
}

void reconfigureCircularBuffer(bool enable, std::string_view levelName) {
    static LogCategory category("com.velmora.logger");
    if (!getCircularBuffer().isActivated()) {
        LOG(category, WARN, "Cannot reconfigure circular buffer, as its not activated");
        return;
    }
    int level = levelFromName(levelName);
    if (level == -1) {
        LOG(category, WARN, "Circular buffer log level cannot be NONE. Using 'INFO'.");
        level = Logger::INFO;
    }
    Logger::setRingLevel(level);
    if (enable) getCircularBuffer().init(category.logger());
}

}  // namespace zorv
