#include "client/properties2.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <thread>

#include "client/config_file.h"
#include "client/value_text.h"
#include "safe/deadline.h"
#include "safe/descriptor.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"
#include "safe/text.h"

namespace {

enum TraceLevel { TRACE_ERROR = 1, TRACE_WARNING = 2, TRACE_NOTICE = 4, TRACE_CALL = 5 };

constexpr std::string_view JOIN_VARIABLES[] = {"ZONE", "DOMAIN", "SITE", "JOINNAME"};

bool isComment(std::string_view line) { return line.starts_with('#') || line.starts_with('!'); }

// Reads a file's text line by line, joining continued lines.
class Lines final {
public:
    explicit Lines(std::string_view text) : m_rest(text) {}

    bool isEnd() const { return m_rest.empty(); }

    // Returns the next line. `written` receives its original text, line ends included.
    std::string take(std::string_view& written) {
        const char* start = m_rest.data();
        std::string line(takeUntil(m_rest, '\n'));
        while (!isComment(line) && VFWIsEscaped(line)) {
            line.back() = ' ';
            line += takeUntil(m_rest, '\n');
        }
        written = std::string_view(start, m_rest.data() - start);
        return line;
    }

private:
    std::string_view m_rest;
};

// Returns the key of `line`, and sets `value` to the text after the separator if there is one. The
// key is empty for a line that sets nothing.
std::string parseLine(std::string_view line, std::optional<std::string_view>& value) {
    value.reset();
    if (isComment(line)) return {};
    line = withoutLeadingSpace(line);
    size_t end = 0;
    while (end < line.size() && !IsSpaceChar(line[end]) && line[end] != ':' && line[end] != '=')
        end += line[end] == '\\' ? 2 : 1;
    std::string name(line.substr(0, end));
    VFWRemoveEscapes(name);
    VFWUnescapeValue(name);
    if (end >= line.size()) return name;
    const bool isDouble = line[end] != '=' && line.substr(end + 1).starts_with('=');
    value = line.substr(end + (isDouble ? 2 : 1));
    return name;
}

// The length of a variable's name at the start of the text: one digit, or a word.
size_t variableLength(std::string_view text) {
    if (text.empty()) return 0;
    if (IsDigitChar(text.front())) return 1;
    size_t length = 0;
    while (length < text.size() && (IsAlnumChar(text[length]) || text[length] == '_')) ++length;
    return length;
}

// Takes away the marks that CProperties2::processVariables puts behind references.
std::string withoutMarks(std::string_view text) {
    std::string result;
    QuoteTracker tracker;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool isEscaped = tracker.isEscaped();
        tracker.take(text[i]);
        result += text[i];
        if (text[i] != '$') continue;
        std::string_view rest = text.substr(i + 1);
        if (isEscaped && !tracker.isSingleQuoted()) {
            if (rest.starts_with("\\$")) i += 2;
            continue;
        }
        const size_t length = tracker.isSingleQuoted() ? 0 : variableLength(rest);
        result += rest.substr(0, length);
        i += length + (rest.substr(length).starts_with('$') ? 1 : 0);
    }
    return result;
}

// Control characters that came from escapes would end or split the line.
std::string withEscapedControls(std::string_view text) {
    constexpr std::string_view CONTROLS = "\t\n\v\f\r";
    constexpr std::string_view LETTERS = "tnvfr";
    std::string result;
    for (const char c : text) {
        const size_t found = CONTROLS.find(c);
        if (found == std::string_view::npos)
            result += c;
        else
            result.append("\\") += LETTERS[found];
    }
    return result;
}

std::string escapedName(std::string_view name) {
    constexpr std::string_view MEANINGFUL = " :=\\\"'#!";
    std::string result;
    for (const char c : name) {
        if (IsCntrlChar(c) || MEANINGFUL.find(c) != std::string_view::npos)
            result += VFWEscapeToHex(c);
        else
            result += c;
    }
    return result;
}

// The items of a value, between commas and white space that are neither escaped nor quoted.
std::vector<std::string> splitValue(std::string_view text) {
    std::vector<std::string> items;
    std::string item;
    QuoteTracker tracker;
    const auto finish = [&] {
        if (item.empty()) return;
        VFWRemoveEscapes(item);
        VFWUnescapeValue(item);
        items.push_back(std::move(item));
        item.clear();
        tracker = {};
    };
    for (const char c : text) {
        if (isListSeparator(c) && !tracker.isEscaped() && !tracker.isQuoted()) {
            finish();
        } else {
            tracker.take(c);
            item += c;
        }
    }
    finish();
    return items;
}

// The items of a list file. Only quotes around a whole line have a meaning there.
std::vector<std::string> splitListFile(std::string_view content) {
    std::vector<std::string> items;
    while (!content.empty()) {
        std::string line(trimmed(takeUntil(content, '\n')));
        if (isComment(line)) continue;
        const bool isQuoted = line.size() >= 2 && line.front() == line.back() &&
                              (line.front() == '"' || line.front() == '\'');
        if (isQuoted) line = line.substr(1, line.size() - 2);
        std::string item;
        for (const char c : line + ",") {
            if (!isListSeparator(c)) {
                item += c;
            } else if (!item.empty()) {
                items.push_back(std::move(item));
                item.clear();
            }
        }
    }
    return items;
}

int errorOf(int secureOpenResult) {
    switch (secureOpenResult) {
        case SECURE_OPEN_OK:
            return 0;
        case SECURE_OPEN_MISSING:
            return -ENOENT;
        case SECURE_OPEN_NO_PERMISSION:
            return -EPERM;
        case SECURE_OPEN_NOT_ROOT_OWNED:
        case SECURE_OPEN_WRITABLE_BY_OTHERS:
        case SECURE_OPEN_SYMBOLIC_LINK:
        case SECURE_OPEN_HARD_LINKS:
            return -ECANCELED;
        default:
            return -EIO;
    }
}

// The trace message for a refused list file, in three pieces around the path and the property's
// name.
struct Refusal {
    int result;
    const char *beforePath, *behindPath, *behindName;
};
constexpr Refusal REFUSALS[] = {
    {SECURE_OPEN_MISSING, "Config file does not exist: ", " for property ", "\n"},
    {SECURE_OPEN_NOT_ROOT_OWNED, "Config file [",
     "]is not owned by root. Skip reading config file for property ",
     ". Please change its owner to root to enhance security.\n"},
    {SECURE_OPEN_WRITABLE_BY_OTHERS, "Config file [",
     "] is world writable. Skip reading config file for property ",
     ". Please ensure the file is not world writable to enhance security.\n"},
    {SECURE_OPEN_NO_PERMISSION, "No permission to access config file [",
     "]. Skip reading config file for property ", ". Please ensure the file is accessible.\n"},
    {SECURE_OPEN_SYMBOLIC_LINK, "Config file [",
     "] is symlink. Skip reading config file for property ",
     ". Please ensure the file is not symlink\n"},
    {SECURE_OPEN_HARD_LINKS, "Config file [",
     "] has more than one hardlinks. Skip reading config file for property ",
     ". Please ensure the file has only one hardlink\n"},
    {SECURE_OPEN_FAILED, "Cannot open config file [",
     "] due to unknown error. Skip reading config file for property ", ".\n"},
};

const Refusal& refusalOf(int secureOpenResult) {
    for (const Refusal& refusal : REFUSALS)
        if (refusal.result == secureOpenResult) return refusal;
    return std::end(REFUSALS)[-1];
}

// Returns the result of `work`, or `otherwise` when it runs out of memory.
template <class Result, class Work>
Result guarded(Result otherwise, Work work) {
    try {
        return work();
    } catch (const std::exception&) {
        return otherwise;
    }
}

}  // namespace

CProperties2::CProperties2(bool expandVariables) : m_expandVariables(expandVariables) {
    const char* level = secure_getenv("VFW_PROPERTIES2_DEBUG");
    if (!level) return;
    char path[64];
    snprintf(path, sizeof path, "/var/velmorta/cproperties.log.%d", getpid());
    m_traceLevel = atoi(level);
    m_traceDescriptor =
        open(path, O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW | O_NOCTTY, 0600);
}

CProperties2::~CProperties2() {
    if (m_traceDescriptor >= 0) close(m_traceDescriptor);
}

void CProperties2::trace(int level, const char* operation,
                         std::initializer_list<std::string_view> pieces,
                         std::source_location place) const {
    if (m_traceDescriptor < 0 || level > m_traceLevel) return;
    constexpr const char* LEVELS[] = {"NONE   ", "ERROR  ", "WARNING", "INFO   ",
                                      "DEBUG  ", "TRACE  ", "LOCK   "};
    guarded(false, [&] {
        char line[16];
        snprintf(line, sizeof line, " (%X) : ", static_cast<unsigned>(place.line()));
        std::string record = std::string(LEVELS[level]) + " : " + operation + line;
        for (const std::string_view piece : pieces) record += piece.empty() ? "null" : piece;
        return write(m_traceDescriptor, record.data(), record.size()) >= 0;
    });
}

bool CProperties2::KeyOrder::operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(a, b, {}, SafeToLower, SafeToLower);
}

const CProperties2::Property* CProperties2::find(std::string_view name) const {
    const auto position = m_positions.find(name);
    return position == m_positions.end() ? nullptr : &m_properties[position->second];
}

void CProperties2::put(Property property) {
    if (const Property* known = find(property.name)) {
        Property& old = m_properties[known - m_properties.data()];
        old.value = std::move(property.value);
        old.internalValue = std::move(property.internalValue);
    } else {
        // In this order, so that no position is left without its property when memory runs out.
        m_properties.push_back(std::move(property));
        m_positions.emplace(m_properties.back().name, m_properties.size() - 1);
    }
}

template <class IsUnwanted>
bool CProperties2::eraseIf(IsUnwanted isUnwanted) {
    std::erase_if(m_positions, [&](const auto& entry) { return isUnwanted(entry.first); });
    if (std::erase_if(m_properties, [&](const Property& p) { return isUnwanted(p.name); }) == 0)
        return false;
    for (size_t i = 0; i < m_properties.size(); ++i) m_positions[m_properties[i].name] = i;
    return true;
}

std::string CProperties2::variable(std::string_view name) const {
    std::optional<std::string> joined;
    readJoinVariable(name, joined);
    if (joined) return name == "ZONE" ? zoneNameOf(*joined).value_or(*joined) : *joined;
    for (const std::string_view known : JOIN_VARIABLES)
        if (name == known) return "<unknown>";
    const char* text = secure_getenv(std::string(name).c_str());
    std::string value(text && *text ? text : getPropertyWithDefault(name, ""));
    VFWUnescapeValue(value);
    return value;
}

std::string CProperties2::processVariables(std::string_view text) const {
    std::string result;
    QuoteTracker tracker;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool isEscaped = tracker.isEscaped();
        tracker.take(text[i]);
        if (text[i] != '$' || (m_expandVariables && (isEscaped || tracker.isSingleQuoted()))) {
            result += text[i];
        } else if (tracker.isSingleQuoted()) {
            result += "$$";
        } else if (isEscaped) {
            result += "$\\$";
        } else {
            const std::string_view name = text.substr(i + 1, variableLength(text.substr(i + 1)));
            if (m_expandVariables && !name.empty())
                result += variable(name);
            else
                result.append("$").append(name).append(m_expandVariables ? "" : "$");
            i += name.size();
        }
    }
    return result;
}

CProperties2::Property CProperties2::parseProperty(std::string name,
                                                   std::optional<std::string_view> text) const {
    Property property{std::move(name), {}, {}};
    if (!text) return property;
    std::string value(*text);
    VFWRemoveWhiteSpaces(value);
    VFWReplaceSpecials(value);
    value = processVariables(value);
    property.internalValue = value;
    VFWRemoveEscapes(value);
    VFWUnescapeValue(value);
    property.value = std::move(value);
    return property;
}

int CProperties2::loadFromText(std::string_view text) {
    m_isLoaded = false;
    const int result = guarded(-ENOMEM, [&] {
        std::string_view written;
        std::optional<std::string_view> value;
        for (Lines lines(text); !lines.isEnd();) {
            const std::string line = lines.take(written);
            std::string name = parseLine(line, value);
            if (!name.empty()) put(parseProperty(std::move(name), value));
        }
        return 0;
    });
    m_isLoaded = true;
    return result;
}

int CProperties2::loadFromFile(const std::string& path) {
    std::string content;
    const int opened = guarded(static_cast<int>(SECURE_OPEN_FAILED), [&] {
        return readFile(path, ALLOW_SYMBOLIC_LINK | ALLOW_HARD_LINKS, content);
    });
    const int error = errorOf(opened);
    if (error) trace(TRACE_ERROR, "loadFromFile", {"Error in opening config file: ", path, "\n"});
    if (error && error != -ECANCELED) return error;
    m_properties.clear();
    m_positions.clear();
    const int result = loadFromText(content);
    return error ? error : result;
}

std::string CProperties2::dump() const {
    return guarded(std::string(), [&] {
        std::string text;
        const auto add = [&](const std::string& type, const Property& property) {
            text += "TYPE: " + type + " NAME: " + property.name +
                    " VALUE: " + property.value.value_or("null") +
                    " INTERVALUE: " + property.internalValue.value_or("null") + "\n";
        };
        for (auto p = m_properties.rbegin(); p != m_properties.rend(); ++p) add("PROPERTIES", *p);
        for (const std::string_view name : JOIN_VARIABLES) {
            const std::string value = variable(name);
            add("KSET", {std::string(name), value, value});
        }
        return text;
    });
}

std::optional<std::string_view> CProperties2::getProperty(std::string_view name) const {
    const Property* property = find(name);
    if (!property || !property->value) return std::nullopt;
    return *property->value;
}

std::string_view CProperties2::getPropertyWithDefault(std::string_view name,
                                                      std::string_view otherwise) const {
    return getProperty(name).value_or(otherwise);
}

// The numeric getters may call `strtoll` on the view, because it is the whole of a std::string.
int32_t CProperties2::getInt(std::string_view name, int32_t otherwise) const {
    const std::string_view text = getPropertyWithDefault(name, "");
    if (text.empty()) return otherwise;
    return static_cast<int32_t>(
        std::clamp<long long>(strtoll(text.data(), nullptr, 10), INT32_MIN, INT32_MAX));
}

uint32_t CProperties2::getUInt(std::string_view name, uint32_t otherwise) const {
    const std::string_view text = getPropertyWithDefault(name, "");
    if (text.empty()) return otherwise;
    return static_cast<uint32_t>(
        std::min<unsigned long long>(strtoull(text.data(), nullptr, 0), UINT32_MAX));
}

bool CProperties2::getBool(std::string_view name, bool otherwise) const {
    const std::string_view text = getPropertyWithDefault(name, "");
    for (const std::string_view word : {"true", "yes", "1"})
        if (SafeEqualNoCase(text, word)) return true;
    for (const std::string_view word : {"false", "no", "0"})
        if (SafeEqualNoCase(text, word)) return false;
    return otherwise;
}

int32_t CProperties2::getTime(std::string_view name, char unit, int32_t otherwise,
                              int& status) const {
    status = 0;
    const std::string_view text = getPropertyWithDefault(name, "");
    const auto seconds = [](long long number, char letter) {
        return static_cast<int32_t>(
            std::min<long long>(number * TimePropertyFactor(letter), INT32_MAX));
    };
    const int32_t standard = seconds(otherwise, unit);
    char* end = nullptr;
    const long long read = text.empty() ? 0 : strtoll(text.data(), &end, 10);
    if (text.empty() || end == text.data()) return otherwise == -1 ? -1 : standard;
    const long long number = std::min<long long>(read, INT32_MAX);
    if (number == -1) return -1;
    if (number < -1) {
        status = -EINVAL;
        trace(TRACE_WARNING, "getTime",
              {"Negative time specification in property file for ", name,
               " is ignored.  Using default.\n"});
        return standard;
    }
    const char letter = *end && !IsSpaceChar(*end) ? *end : unit;
    if (TimePropertyFactor(letter) == 0) {
        trace(TRACE_WARNING, "getTime",
              {"Bad unit specification in property file: ", {&letter, 1}, "\n"});
        return standard;
    }
    return seconds(number, letter);
}

bool CProperties2::readList(std::string_view name, std::string_view text,
                            std::vector<std::string>& items, int& status) const {
    if (!VFWIsFileReference(text)) {
        items = splitValue(text);
        return true;
    }
    const std::string path = VFWGetFileNameFromFileReference(text);
    std::string content;
    const int result = readFile(path, 0, content);
    if (result != SECURE_OPEN_OK) {
        const Refusal& refusal = refusalOf(result);
        trace(TRACE_ERROR, "getValueList",
              {refusal.beforePath, path, refusal.behindPath, name, refusal.behindName});
        status = errorOf(result);
        return false;
    }
    trace(TRACE_NOTICE, "getValueList", {"Opening config file: ", path, "\n"});
    items = splitListFile(content);
    return true;
}

std::vector<std::string> CProperties2::getValueList(std::string_view name,
                                                    std::string_view otherwise, int& status) const {
    status = -ENOMEM;
    return guarded(std::vector<std::string>(), [&] {
        status = 0;
        const Property* property = find(name);
        const bool hasValue = property && property->internalValue;
        const std::string_view text = hasValue ? *property->internalValue : otherwise;
        std::vector<std::string> items;
        int ignored;
        if (!text.empty() && !readList(name, text, items, status))
            readList(name, otherwise, items, ignored);
        for (const std::string& item : items)
            trace(TRACE_CALL, "getValueList", {"Item is ", item, "\n"});
        return items;
    });
}

bool CProperties2::isStringInPropertyList(std::string_view name, std::string_view text,
                                          std::string_view otherwise, int& status) const {
    const std::vector<std::string> items = getValueList(name, otherwise, status);
    return std::ranges::find(items, text) != items.end();
}

std::vector<CProperties2::Property> CProperties2::getPropertyList(std::string_view prefix) const {
    return guarded(std::vector<Property>(), [&] {
        std::vector<Property> found;
        for (auto p = m_properties.rbegin(); p != m_properties.rend(); ++p)
            if (p->name.starts_with(prefix) && p->name.size() > prefix.size()) found.push_back(*p);
        return found;
    });
}

int CProperties2::setProperty(std::string_view name, std::string_view value) {
    if (name.empty()) return -EIO;
    return guarded(-ENOMEM, [&] {
        put({std::string(name), std::string(value), std::string(value)});
        return 0;
    });
}

int CProperties2::setPropertyInternal(std::string_view name, std::string_view internalValue) {
    if (name.empty()) return -EIO;
    return guarded(-ENOMEM, [&] {
        const Property* property = find(name);
        if (!property) return -ENOENT;
        put({std::string(name), property->value, std::string(internalValue)});
        return 0;
    });
}

int CProperties2::setValueList(std::string_view name, const std::vector<std::string>& items) {
    if (name.empty()) return -EIO;
    return guarded(-ENOMEM, [&] {
        std::string text;
        for (const std::string& item : items) {
            if (!text.empty()) text += ' ';
            text += VFWEscapeValue(item);
        }
        put(parseProperty(std::string(name), text));
        return 0;
    });
}

bool CProperties2::deleteProperty(std::string_view name) {
    return eraseIf([&](std::string_view key) { return SafeEqualNoCase(key, name); });
}

bool CProperties2::delPropertySet(std::string_view prefix) {
    return eraseIf([&](std::string_view key) {
        return SafeEqualNoCase(key.substr(0, prefix.size()), prefix);
    });
}

// Returns the file's line for `property`. The value is quoted only when it would not read back
// unchanged otherwise.
std::string CProperties2::lineFor(const Property& property) const {
    const std::string name = escapedName(property.name);
    if (!property.value) return name + "\n";
    std::string text = withEscapedControls(
        m_expandVariables ? *property.internalValue : withoutMarks(*property.internalValue));
    if (VFWIsEscaped(text) || parseProperty({}, text).value != property.value)
        text = VFWEscapeValue(*property.value);
    return name + ": " + text + "\n";
}

std::string CProperties2::updatedFile(std::string_view content) const {
    std::string result;
    std::vector<bool> isWritten(m_properties.size());
    bool followsEmptyLine = false;
    std::string_view written;
    std::optional<std::string_view> text;
    for (Lines lines(content); !lines.isEnd();) {
        const std::string line = lines.take(written);
        const bool isEmpty = line.empty();
        const std::string name = parseLine(line, text);
        if (name.empty()) {
            if (!isEmpty || !followsEmptyLine) result += written;
        } else if (const Property* property = find(name)) {
            isWritten[property - m_properties.data()] = true;
            const bool isUnchanged = parseProperty(name, text).value == property->value;
            result += isUnchanged ? std::string(written) : lineFor(*property);
        } else {
            continue;
        }
        if (!result.ends_with('\n')) result += '\n';
        followsEmptyLine = isEmpty;
    }
    for (size_t i = m_properties.size(); i-- > 0;)
        if (!isWritten[i]) result += lineFor(m_properties[i]);
    return result;
}

int CProperties2::saveProperty(const std::string& path) const {
    return guarded(-ENOMEM, [&] {
        const std::string lockPath = path + ".lock";
        const Descriptor lock(
            open(lockPath.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NOCTTY, 0600));
        if (lock < 0) {
            trace(TRACE_ERROR, "saveProperty", {"Unable to create lock file ", lockPath, "\n"});
            return -EINVAL;
        }
        const Deadline deadline = Deadline::after(std::chrono::seconds(1));
        int error = 0;
        while (flock(lock, LOCK_EX | LOCK_NB) != 0 && !error) {
            if (deadline.hasPassed()) error = -EINVAL;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        FileReplacement::Attributes created;
        created.mode = 0644;
        std::string content;
        if (!error) error = errorOf(readFile(path, ALLOW_ANY, content));
        if (!error)
            error = -replaceFile(path, updatedFile(content),
                                 FileReplacement::attributesOf(path, created));
        if (error) trace(TRACE_ERROR, "saveProperty", {"Unable to save config file ", path, "\n"});
        return error;
    });
}
