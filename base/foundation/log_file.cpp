#include "base/foundation/log_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>
#include <zlib.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "base/foundation/log_prefix.h"
#include "safe/clock.h"
#include "safe/replace_file.h"

namespace zorv {

namespace {

constexpr mode_t LOG_FILE_MODE = 0644;
// The buffer may hold this many bytes for each line of the flush frequency.
constexpr size_t BYTES_PER_LINE = 1024;
constexpr const char* PLAIN = "";
constexpr const char* ZIPPED = ".gz";

std::string oldFile(const std::string& path, int number, const char* kind) {
    return path + "." + std::to_string(number) + kind;
}

// Locks the file at `path`, so that no other thread or process rotates it. The lock that `lock`
// held before is released.
bool lockForRotation(Descriptor& lock, const std::string& path) {
    lock = Descriptor(open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    return lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0;
}

}  // namespace

int FileLogging::configure(LogFileSettings settings) {
    const std::lock_guard hold(m_mutex);
    flush();
    m_settings = std::move(settings);
    return openOrClose();
}

void FileLogging::close() {
    const std::lock_guard hold(m_mutex);
    flush();
    m_file = Descriptor();
}

void FileLogging::flushForExit() {
    const std::lock_guard hold(m_mutex);
    flush();
    m_settings.flushFrequency = 0;
}

int FileLogging::open() {
    Descriptor next(::open(m_settings.path.c_str(),
                           O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOCTTY, LOG_FILE_MODE));
    if (next < 0) return errno;
    m_file = std::move(next);
    // The umask may have narrowed the mode of a new file, and an old file may be world-writable.
    if (fstat(m_file, &m_opened) == 0 && S_ISREG(m_opened.st_mode) &&
        (m_opened.st_size == 0 || m_opened.st_mode & S_IWOTH))
        (void)fchmod(m_file, LOG_FILE_MODE);
    return 0;
}

int FileLogging::openOrClose() {
    const int error = open();
    if (error) m_file = Descriptor();
    return error;
}

std::optional<struct stat> FileLogging::named() const {
    struct stat found;
    if (stat(m_settings.path.c_str(), &found) != 0 || found.st_dev != m_opened.st_dev ||
        found.st_ino != m_opened.st_ino)
        return std::nullopt;
    return found;
}

bool FileLogging::write(std::string_view line) {
    Descriptor lock;
    std::string toZip;
    {
        const std::lock_guard hold(m_mutex);
        if (m_file < 0) return false;
        const time_t now = wallSeconds();
        if (now != m_prefixTime) {
            m_prefix = formatLogPrefix("", now);
            m_prefixTime = now;
        }
        m_buffer.append(m_prefix).append(line).append("\n");
        const size_t room = BYTES_PER_LINE * m_settings.flushFrequency;
        if (++m_lines < m_settings.flushFrequency && m_buffer.size() < room) return true;
        flush();
        if (rotate(lock) && m_settings.zip) toZip = m_settings.path;
    }
    if (!toZip.empty()) {
        const std::string plain = oldFile(toZip, 1, PLAIN);
        if (gzipFile(plain, oldFile(toZip, 1, ZIPPED)) == 0) unlink(plain.c_str());
    }
    return true;
}

// Whole lines go out in one piece, so that those of other processes don't get in between.
void FileLogging::flush() {
    if (m_buffer.empty()) return;
    // Another process may have moved the file aside, and removes it once it is compressed.
    if (!named()) open();
    std::string_view rest = m_buffer;
    while (!rest.empty()) {
        const ssize_t written = ::write(m_file, rest.data(), rest.size());
        if (written >= 0)
            rest.remove_prefix(written);
        else if (errno != EINTR)
            break;
    }
    m_buffer.clear();
    m_lines = 0;
}

// Rotates the file when it is large enough, and returns true when it was renamed to PATH.1. `lock`
// then locks the new log file; until it is released, no other rotation renumbers the old files.
bool FileLogging::rotate(Descriptor& lock) {
    const std::string& path = m_settings.path;
    bool moved = false;
    if (const auto file = named()) {
        if (file->st_size < m_settings.maximumSize || m_settings.maximumCount <= 0 ||
            !lockForRotation(lock, path))
            return false;
        // Another process may have been quicker.
        if (named()) {
            moveOldFiles();
            moved = rename(path.c_str(), oldFile(path, 1, PLAIN).c_str()) == 0;
        }
    }
    openOrClose();
    if (moved) lockForRotation(lock, path);
    return moved;
}

// Makes room for a new old file 1.
void FileLogging::moveOldFiles() const {
    const auto exists = [this](int number, const char* kind) {
        return access(oldFile(m_settings.path, number, kind).c_str(), F_OK) == 0;
    };
    int last = 1;
    while (last < m_settings.maximumCount && (exists(last, PLAIN) || exists(last, ZIPPED))) ++last;
    for (const char* kind : {PLAIN, ZIPPED}) {
        unlink(oldFile(m_settings.path, last, kind).c_str());
        for (int number = last - 1; number > 0; --number)
            rename(oldFile(m_settings.path, number, kind).c_str(),
                   oldFile(m_settings.path, number + 1, kind).c_str());
    }
}

int gzipFile(const std::string& source, const std::string& target) {
    const Descriptor input(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    if (input < 0) return errno;
    FileReplacement replacement;
    int error = replacement.open(target, FileReplacement::attributesOf(source, {}));
    if (error) return error;
    Descriptor copy(fcntl(replacement.descriptor(), F_DUPFD_CLOEXEC, 0));
    const gzFile output = gzdopen(copy, "w");
    if (!output) return ENOMEM;
    copy.release();
    char block[16384];
    ssize_t size;
    while (!error && (size = read(input, block, sizeof block)) != 0)
        if (size < 0)
            error = errno;
        else if (gzwrite(output, block, size) != size)
            error = EIO;
    if (gzclose(output) != Z_OK && !error) error = EIO;
    return error ? error : replacement.commit();
}

}  // namespace zorv
