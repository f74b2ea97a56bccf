// Plug-in of the Linux audit dispatcher: takes the audit records of the host from standard input
// and passes each valid one on to the audit daemon. A record that is lost here is gone for good.
//
//   SIGTERM, SIGCHLD  end        SIGUSR1  log the counters
//   SIGHUP            reconnect  SIGUSR2  read the log level again

#include <sys/ioctl.h>
#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <span>
#include <string_view>

#include "client/properties2.h"
#include "safe/wait.h"
#include "sluicer/event_socket.h"

using namespace std::chrono_literals;

namespace {

Ending ending;
std::atomic<bool> isHangingUp, wantsCounters, wantsLogLevel;

// The header of a record. The dispatcher always writes a full block: this header and MAX_TEXT
// bytes, however short the text is.
struct Header {
    uint32_t version;
    uint32_t length;
    uint32_t type;
    uint32_t size;
};
constexpr size_t MAX_TEXT = 8970;
constexpr size_t BLOCK_LENGTH = sizeof(Header) + MAX_TEXT;

Header headerOf(const char* block) {
    Header header;
    memcpy(&header, block, sizeof header);
    return header;
}

CLogHandle theLog;

// Opens the log and sets its level. Without a configuration file nothing is logged. A file that
// users other than root could have changed counts as empty.
void setupLogs() {
    CProperties2 configuration;
    const int error = configuration.loadFromFile(AUDIT_CONFIGURATION);
    if (error != 0 && error != -ECANCELED) return;
    CLogStatus ignored;
    if (!theLog) theLog = OpenSysLog("sluicer", LOG_AUTH, ignored);
    CLogSetLevel(theLog, CLogLevelFromName(configuration.getPropertyWithDefault("log", "INFO")));
    if (error)
        CLogWrite(theLog, CLOG_LEVEL_WARNING,
                  "%s is ignored, since others than root can write it or own it.",
                  AUDIT_CONFIGURATION);
}

class Dispatcher final {
public:
    // Returns when it was told to stop or there is no more input.
    void run();
    // Counts the unread input as dropped, and logs how many records the shutdown has lost.
    void reportLeftBehind();

private:
    // The number of blocks that fit into a pipe of 64 KiB.
    static constexpr size_t MAX_BLOCKS = 7;

    void hangUpIfAsked();
    void logCounters() const;
    bool receive();
    bool isValid(const Header& header);
    void forward(std::span<const std::string_view> records);

    EventSocket m_daemon{theLog, ending};
    char m_input[MAX_BLOCKS * BLOCK_LENGTH];
    size_t m_filled = 0;
    int m_lastRead = 0;
    unsigned long m_received = 0;
    unsigned long m_bad = 0;
    unsigned long m_dropped = 0;
    unsigned long m_droppedWhileEnding = 0;
};

void Dispatcher::run() {
    while (!ending.limit().hasPassed()) {
        if (wantsLogLevel.exchange(false)) setupLogs();
        hangUpIfAsked();
        // Records that the dispatcher wrote before it sent SIGTERM are still forwarded.
        const bool hasAll = ending.isRequested() && m_filled == 0;
        const int ready = waitFor(STDIN_FILENO, POLLIN, ending.limit().within(hasAll ? 0s : 1s));
        if (ready < 0) {
            CLogWrite(theLog, CLOG_LEVEL_ERROR,
                      "Error in waiting event from OS. Please check if %s is installed properly. "
                      "Error: %d(%s)",
                      "libaudit", errno, strerror(errno));
            return;
        }
        if (ready == 0 && hasAll) return;
        if (ready == 0 && wantsCounters.exchange(false)) logCounters();
        if (ready > 0 && !receive()) return;
    }
}

void Dispatcher::hangUpIfAsked() {
    if (!isHangingUp.exchange(false) || !m_daemon.isConnected()) return;
    CLogWrite(theLog, CLOG_LEVEL_INFO, "Got SIGHUP, will disconnect then reconnect to sxd socket.");
    m_daemon.disconnect();
}

void Dispatcher::logCounters() const {
    CLogWrite(theLog, CLOG_LEVEL_INFO,
              "Events received: %lu.  Bad events: %lu. Events dropped: %lu", m_received, m_bad,
              m_dropped);
}

void Dispatcher::reportLeftBehind() {
    int waiting = 0;
    ioctl(STDIN_FILENO, FIONREAD, &waiting);
    const unsigned long unread = (m_filled + waiting + BLOCK_LENGTH - 1) / BLOCK_LENGTH;
    m_received += unread;
    m_dropped += unread;
    if (unread + m_droppedWhileEnding == 0) return;
    CLogWrite(theLog, CLOG_LEVEL_WARNING, "%lu events could not be passed on before the end.",
              unread + m_droppedWhileEnding);
    logCounters();
}

// Reads the available input, which may end inside a block, and forwards the complete blocks.
// Returns false at the end of the input or after an error.
bool Dispatcher::receive() {
    errno = 0;
    const ssize_t length = read(STDIN_FILENO, m_input + m_filled, sizeof m_input - m_filled);
    if (length < 0 && (errno == EINTR || errno == EAGAIN)) return true;
    if (length <= 0) {
        CLogWrite(theLog, CLOG_LEVEL_ERROR,
                  "Error in reading event from OS. Please check if %s is installed properly. "
                  "%d(%d:%s)",
                  "libaudit", static_cast<int>(length), errno, strerror(errno));
        return false;
    }
    m_lastRead = static_cast<int>(length);
    m_filled += length;
    std::string_view records[MAX_BLOCKS];
    size_t count = 0;
    size_t handled = 0;
    for (; m_filled - handled >= BLOCK_LENGTH; handled += BLOCK_LENGTH) {
        const char* block = m_input + handled;
        const Header header = headerOf(block);
        if (isValid(header))
            records[count++] = {block, sizeof header + header.size};
        else
            ++m_bad;
    }
    forward({records, count});
    m_filled -= handled;
    memmove(m_input, m_input + handled, m_filled);
    return true;
}

bool Dispatcher::isValid(const Header& header) {
    if (header.version > 1)
        CLogWrite(theLog, CLOG_LEVEL_INFO,
                  "Error in reading audit event header from OS. Protocol version (%d) not "
                  "supported. Event may be lost!",
                  header.version);
    else if (header.length != sizeof header)
        CLogWrite(theLog, CLOG_LEVEL_INFO,
                  "Error in reading audit event header from OS. Header size (%d) not match. Event "
                  "may be lost!",
                  header.length);
    else if (header.size > MAX_TEXT)
        CLogWrite(theLog, CLOG_LEVEL_INFO,
                  "Error in reading audit event header from OS.Data size (%u) exceeds limit (%d).  "
                  "Event may be lost!",
                  header.size, static_cast<int>(MAX_TEXT));
    else
        return true;
    return false;
}

void Dispatcher::forward(std::span<const std::string_view> records) {
    for (const std::string_view record : records) {
        const Header header = headerOf(record.data());
        CLogWrite(theLog, CLOG_LEVEL_TRACE,
                  "Data got from audispd: rc=%d, ver=%d, hlen=%d, type=%d, size=%d, data=\"%.*s\"",
                  m_lastRead, header.version, header.length, header.type, header.size, header.size,
                  record.data() + sizeof header);
    }
    // The signal may have come during the wait for these records.
    hangUpIfAsked();
    const size_t written = m_daemon.write(records);
    m_received += records.size();
    m_dropped += records.size() - written;
    if (ending.isRequested()) m_droppedWhileEnding += records.size() - written;
    for (const std::string_view record : records.first(written)) {
        const Header header = headerOf(record.data());
        CLogWrite(theLog, CLOG_LEVEL_TRACE,
                  "Event written (rc=%d). (Protocol: %d Type: %d Size: %d)",
                  static_cast<int>(record.size()), header.version, header.type, header.size);
    }
}

void handleSignal(int signal) {
    switch (signal) {
        case SIGHUP:
            isHangingUp = true;
            break;
        case SIGUSR1:
            wantsCounters = true;
            break;
        case SIGUSR2:
            wantsLogLevel = true;
            break;
        default:
            ending.request();
    }
}

}  // namespace

int main() {
    setupLogs();
    CLogWrite(theLog, CLOG_LEVEL_INFO, "Velmora Event Dispatcher starting...");
    if (getuid() != 0) {
        CLogWrite(theLog, CLOG_LEVEL_ERROR, "Velmorta Event Dispatcher must be started by root");
        return 4;
    }
    struct sigaction action {};
    action.sa_handler = handleSignal;
    for (const int signal : {SIGTERM, SIGCHLD, SIGHUP, SIGUSR1, SIGUSR2})
        sigaction(signal, &action, nullptr);
    if (chdir("/") != 0) return 1;

    static Dispatcher dispatcher;
    dispatcher.run();
    dispatcher.reportLeftBehind();
    CLogWrite(theLog, CLOG_LEVEL_INFO, "Velmorta Event Dispatcher exiting...");
    return 0;
}
