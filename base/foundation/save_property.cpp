// Taking changed properties back into their file.
#include <utility>

#include "base/foundation/lock_file.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/property_syntax.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

static LogCategory logger("util.properties");

namespace {

constexpr std::chrono::seconds LOCK_WAIT{1};

// The property that a line sets, or would set if it were no comment.
std::string keyOfLine(std::string_view line) {
    const size_t text = line.find_first_not_of("#!");
    if (text == line.npos) return {};
    line.remove_prefix(text);
    const auto property = getPropertyFromLine(line);
    if (!property) return {};
    if (text > 0 && property->key.find('.') == std::string::npos) {
        // Prose begins with a word, too.
        line.remove_prefix(std::min(line.find(property->key) + property->key.size(), line.size()));
        line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
        if (!line.starts_with(':') && !line.starts_with('=')) return {};
    }
    return property->key;
}

void appendCommentedOut(std::string& result, std::string_view lines) {
    while (!lines.empty()) {
        const size_t length = std::min(lines.find('\n'), lines.size() - 1) + 1;
        result.append("# ").append(lines.substr(0, length));
        lines.remove_prefix(length);
    }
}

// Makes sure that what is appended to `text` begins a line of its own. A backslash at the end of
// the file would make it part of the last value.
void endLogicalLine(std::string& text) {
    if (text.empty()) return;
    if (!text.ends_with('\n')) text += '\n';
    std::string_view lastLine(text);
    lastLine.remove_suffix(lastLine.ends_with("\r\n") ? 2 : 1);
    if (isEscaped(lastLine)) text += '\n';
}

// `lines` has the new line of each changed key; an empty one for a key that is gone.
std::string applyChanges(std::string_view text, const PropertyMap& lines) {
    std::string result;
    std::set<std::string_view> written;
    while (!text.empty()) {
        const char* start = text.data();
        const std::string line = getLine(text, true);
        const std::string_view physical(start, text.data() - start);
        const bool isComment = line.starts_with('#') || line.starts_with('!');
        const auto change = lines.find(keyOfLine(line));
        if (change != lines.end() && !change->second.empty() &&
            written.insert(change->first).second)
            result.append(change->second).append("\n");
        else if (change == lines.end() || isComment)
            result += physical;
        else
            appendCommentedOut(result, physical);
    }
    for (const auto& [key, line] : lines) {
        if (line.empty() || written.contains(key)) continue;
        endLogicalLine(result);
        result.append(line).append("\n");
    }
    return result;
}

bool readText(const std::string& path, std::string* text) {
    int refused;
    const Descriptor file(OpenForReading(path.c_str(), &refused));
    return file >= 0 && readAll(file, text) == 0;
}

bool writeText(const std::string& path, std::string_view text) {
    FileReplacement file;
    if (const int error = file.open(path, {.mode = 0644}, ".new")) {
        LOG_ERRNO(logger, ERROR, error, "Unable to open temporary config file %s.new",
                  path.c_str());
        return false;
    }
    if (const int error = file.write(text)) {
        LOG_ERRNO(logger, INFO, error, "Failed to write config file %s.new", path.c_str());
        return false;
    }
    if (const int error = file.commit()) {
        LOG_ERRNO(logger, INFO, error, "Unable to save property to config file %s", path.c_str());
        return false;
    }
    return true;
}

}  // namespace

PropertyMap Properties::changedLines() const {
    const bool isMarked = m_references == References::mark;
    PropertyMap lines;
    for (const auto& key : m_changed) {
        std::string& line = lines[key];
        const auto found = m_values.find(key);
        if (found == m_values.end()) continue;
        const auto& [text, fileForm] = found->second;
        std::string value = !fileForm.empty() ? fileForm : escapeValue(text, m_references);
        line = escapeKey(found->first) + ": " + (isMarked ? unmarkReferences(value) : value);
    }
    return lines;
}

int Properties::saveProperty(const std::string& path) {
    const std::string lockPath = path + ".lock";
    LockFile lock(lockPath);
    LOG(logger, DEBUG, "Create lock file %s", lockPath.c_str());
    if (const int error = lock.create(Deadline::after(LOCK_WAIT))) {
        LOG_ERRNO(logger, ERROR, error, "Unable to create lock file %s", lockPath.c_str());
        return -1;
    }

    const std::lock_guard holdFile(m_fileMutex);
    std::string text;
    if (!readText(path, &text)) {
        LOG(logger, ERROR, "Unable to open config file %s", path.c_str());
        return -1;
    }
    PropertyMap lines;
    std::set<std::string, StringCaseLessThan> changed;
    {
        const std::lock_guard hold(m_propProtect);
        if (!m_loaded) {
            LOG(logger, INFO, "Unable to save property to config file %s", path.c_str());
            return -1;
        }
        lines = changedLines();
        changed = std::exchange(m_changed, {});
    }
    const std::string result = applyChanges(text, lines);
    if (result == text || writeText(path, result)) return 0;

    const std::lock_guard hold(m_propProtect);
    m_changed.merge(changed);
    return -1;
}

}  // namespace zorv
