#include "client/properties.h"

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include "client/config_file.h"
#include "safe/secure_open.h"
#include "safe/text.h"

namespace {

bool isLineEnd(char c) { return c == '\n' || c == '\f' || c == '\r'; }

// Reads a file's text character by character.
class Input final {
public:
    explicit Input(std::string_view text) : m_rest(text) {}

    bool isEnd() const { return m_rest.empty(); }
    bool isLineEnd() const { return isEnd() || ::isLineEnd(m_rest.front()); }
    bool startsWith(char c) const { return m_rest.starts_with(c); }
    bool startsWithOneOf(std::string_view set) const {
        return !isEnd() && set.find(m_rest.front()) != std::string_view::npos;
    }

    // Must not be called at the end of the text.
    char take() {
        const char c = m_rest.front();
        m_rest.remove_prefix(1);
        return c;
    }

private:
    std::string_view m_rest;
};

// Skips empty lines, comment lines and the indentation of the next line.
void skipEmptyLines(Input& input) {
    while (!input.isEnd()) {
        if (input.startsWithOneOf("!#"))
            while (!input.isLineEnd()) input.take();
        while (input.startsWithOneOf(" \t\v")) input.take();
        if (!input.isLineEnd()) return;
        if (!input.isEnd()) input.take();
    }
}

std::string takeKey(Input& input) {
    std::string key;
    while (!input.isLineEnd() && !input.startsWithOneOf(" \t:=")) {
        char c = input.take();
        if (c == '\\' && !input.isEnd()) c = ProcessEscape(input.take());
        key += c;
    }
    return key;
}

// Reads a value up to the end of its line, continuation lines included. Quotes are dropped and the
// separators between them are escaped. Backslashes are kept for `evaluate`.
std::string takeValue(Input& input) {
    std::string value;
    bool isQuoted = false;
    while (!input.isLineEnd()) {
        const char c = input.take();
        if (c == '"') {
            isQuoted = !isQuoted;
        } else if (isQuoted) {
            if (c == ' ' || c == '\t' || c == ',' || c == '\\') value += '\\';
            value += c;
        } else if (c == '\\' && !input.isEnd() && input.isLineEnd()) {
            while (input.startsWithOneOf(" \t\n\f\r")) input.take();
            value += ' ';
        } else {
            value += c;
            if (c == '\\' && !input.isEnd()) value += input.take();
        }
    }
    return value;
}

bool beginsWithOneOf(std::string_view key, std::span<const std::string_view> prefixes) {
    for (const std::string_view prefix : prefixes)
        if (key.starts_with(prefix)) return true;
    return prefixes.empty();
}

bool isInclude(std::string_view rawValue) {
    return withoutLeadingSpace(rawValue).starts_with("file:/");
}

// Splits `list` at the separators that are not escaped. The items keep their backslashes.
std::vector<std::string_view> splitList(std::string_view list) {
    std::vector<std::string_view> items;
    for (size_t at = 0; at < list.size();) {
        size_t end = at;
        while (end < list.size() && !isListSeparator(list[end])) end += list[end] == '\\' ? 2 : 1;
        if (end > at) items.push_back(list.substr(at, end - at));
        at = end + 1;
    }
    return items;
}

std::string withoutEscapes(std::string_view item) {
    std::string text;
    for (size_t i = 0; i < item.size(); ++i) {
        if (item[i] != '\\')
            text += item[i];
        else if (++i < item.size())
            text += ProcessEscape(item[i]);
    }
    return text;
}

// A "*" lets every later character of the pattern skip the text up to its next occurrence.
bool matchesPattern(std::string_view pattern, std::string_view text) {
    bool maySkip = false;
    for (size_t i = 0; i < pattern.size(); ++i) {
        char c = pattern[i];
        if (c == '*') {
            if (i + 1 == pattern.size()) return true;
            maySkip = true;
            continue;
        }
        if (c == '\\' && ++i < pattern.size()) c = ProcessEscape(pattern[i]);
        const size_t found = text.find(c);
        if (found == std::string_view::npos || (found > 0 && !maySkip)) return false;
        text.remove_prefix(found + 1);
    }
    return text.empty();
}

int32_t secondsOf(int64_t number, char unit) {
    const int64_t factor = TimePropertyFactor(unit);
    return number > INT32_MAX / std::max<int64_t>(factor, 1)
               ? -1
               : static_cast<int32_t>(number * factor);
}

CPropsStatus statusOf(int secureOpenResult) {
    switch (secureOpenResult) {
        case SECURE_OPEN_OK:
            return CPROPS_SUCCESS;
        case SECURE_OPEN_MISSING:
            return CPROPS_MISSING;
        case SECURE_OPEN_NO_PERMISSION:
            return CPROPS_NO_PERMISSION;
        case SECURE_OPEN_NOT_ROOT_OWNED:
        case SECURE_OPEN_WRITABLE_BY_OTHERS:
        case SECURE_OPEN_SYMBOLIC_LINK:
        case SECURE_OPEN_HARD_LINKS:
            return CPROPS_NOT_TRUSTED;
        default:
            return CPROPS_SYSTEM_ERROR;
    }
}

CPropsStatus readPropFile(const std::string& path, int relaxed, std::string& content) {
    if (path.empty()) return CPROPS_MISSING;
    if (path[0] != '/') return CPROPS_NOT_ABSOLUTE;
    return statusOf(readFile(path, relaxed, content));
}

// Marks a property while it is evaluated.
class Evaluation final {
public:
    explicit Evaluation(bool& mark) : m_mark(mark) { m_mark = true; }
    Evaluation(const Evaluation&) = delete;
    Evaluation& operator=(const Evaluation&) = delete;
    ~Evaluation() { m_mark = false; }

private:
    bool& m_mark;
};

// Returns the result of `work`, or `otherwise` with CPROPS_OUT_OF_MEMORY when it throws.
template <class Result, class Work>
Result guarded(CPropsStatus& status, Result otherwise, Work work) {
    status = CPROPS_SUCCESS;
    try {
        return work();
    } catch (const std::exception&) {
        status = CPROPS_OUT_OF_MEMORY;
        return otherwise;
    }
}

CPropertiesHandle load(std::string_view path, int relaxed, CPropsStatus& status,
                       std::span<const std::string_view> prefixes) {
    return guarded(status, CPropertiesHandle(), [&] {
        auto properties = std::make_shared<CProperties>();
        std::string content;
        status = readPropFile(std::string(path), relaxed, content);
        if (status == CPROPS_SUCCESS) properties->parse(content, prefixes, status);
        return status == CPROPS_SUCCESS ? properties : nullptr;
    });
}

}  // namespace

const char* CPropsErr2Str(int status) {
    switch (status) {
        case CPROPS_OUT_OF_MEMORY:
            return "Out of memory";
        case CPROPS_NOT_ABSOLUTE:
            return "pathname is not absolute";
        case CPROPS_NO_PERMISSION:
            return "insufficient permissions";
        case CPROPS_MISSING:
            return "file does not exist";
        case CPROPS_SYSTEM_ERROR:
            return "system error";
        case CPROPS_NOT_TRUSTED:
            return "file is world writable or not root owned";
        default:
            return nullptr;
    }
}

CPropertiesHandle LoadProperties(std::string_view path, CPropsStatus& status,
                                 std::span<const std::string_view> prefixes) {
    return load(path, 0, status, prefixes);
}

CPropertiesHandle LoadPropertiesWithoutSecurity(std::string_view path, CPropsStatus& status,
                                                std::span<const std::string_view> prefixes) {
    return load(path, ALLOW_ANY, status, prefixes);
}

void CProperties::parse(std::string_view text, std::span<const std::string_view> prefixes,
                        CPropsStatus& status) {
    guarded(status, false, [&] {
        Input input(text);
        for (skipEmptyLines(input); !input.isEnd(); skipEmptyLines(input)) {
            std::string key = takeKey(input);
            // A key alone sets nothing.
            if (input.isLineEnd()) continue;
            if (input.take() != '=' && input.startsWith('=')) input.take();
            std::string value = takeValue(input);
            if (beginsWithOneOf(key, prefixes))
                m_properties.push_back({std::move(key), std::move(value), {}, false});
        }
        return true;
    });
}

CProperties::Property* CProperties::MatchKey(std::string_view key) {
    for (auto property = m_properties.rbegin(); property != m_properties.rend(); ++property)
        if (property->name == key) return &*property;
    return nullptr;
}

std::optional<std::string> CProperties::variable(std::string_view name, CPropsStatus& status) {
    std::optional<std::string> value;
    if (!readJoinVariable(name, value)) status = CPROPS_SYSTEM_ERROR;
    if (value && name == "ZONE") return zoneNameOf(*value).value_or("<unknown>");
    if (value) return value;
    if (const char* text = secure_getenv(std::string(name).c_str())) return text;
    // A variable that is sound must not clear the failure of an earlier one.
    CPropsStatus own = CPROPS_SUCCESS;
    value = this->value(name, own);
    if (own != CPROPS_SUCCESS) status = own;
    return value;
}

std::string CProperties::evaluate(std::string_view rawValue, CPropsStatus& status) {
    const std::string_view raw = withoutLeadingSpace(rawValue);
    std::string value;
    // The length of the value without its trailing white space.
    size_t end = 0;
    for (size_t i = 0; i < raw.size(); ++i) {
        if (raw[i] == '\\') {
            if (++i == raw.size()) break;
            value += ProcessEscape(raw[i]);
            end = value.size();
        } else if (raw[i] == '$') {
            size_t nameEnd = i + 1;
            while (nameEnd < raw.size() &&
                   (IsAlnumChar(raw[nameEnd]) || raw[nameEnd] == '_' || raw[nameEnd] == '.'))
                ++nameEnd;
            const std::string_view name = raw.substr(i + 1, nameEnd - i - 1);
            value += variable(name, status).value_or(std::string(raw.substr(i, nameEnd - i)));
            end = value.size();
            i = nameEnd - 1;
        } else {
            value += raw[i];
            if (!IsSpaceChar(raw[i])) end = value.size();
        }
    }
    value.resize(end);
    return value;
}

CPropsStatus CProperties::readInclude(Property& property) {
    if (property.includeStatus) return *property.includeStatus;
    if (property.isBeingEvaluated || !isInclude(property.rawValue)) return CPROPS_SUCCESS;
    const Evaluation evaluation(property.isBeingEvaluated);
    CPropsStatus status = CPROPS_SUCCESS;
    const std::string reference = evaluate(property.rawValue, status);
    std::string content, list;
    if (status == CPROPS_SUCCESS)
        status = readPropFile(reference.substr(reference.find(':') + 1), 0, content);
    Input input(content);
    for (skipEmptyLines(input); !input.isEnd(); skipEmptyLines(input)) {
        if (!list.empty()) list += ',';
        for (const char c : evaluate(takeValue(input), status)) {
            if (isListSeparator(c)) list += '\\';
            list += c;
        }
    }
    if (status == CPROPS_SUCCESS) property.rawValue = std::move(list);
    property.includeStatus = status;
    return status;
}

std::optional<std::string> CProperties::value(std::string_view key, CPropsStatus& status) {
    Property* property = MatchKey(key);
    if (!property || property->isBeingEvaluated) return std::nullopt;
    status = readInclude(*property);
    if (status != CPROPS_SUCCESS) return std::nullopt;
    const Evaluation evaluation(property->isBeingEvaluated);
    std::string value = evaluate(property->rawValue, status);
    if (status != CPROPS_SUCCESS) return std::nullopt;
    return value;
}

std::optional<std::string> CProperties::GetProperty(std::string_view key, CPropsStatus& status) {
    return guarded(status, std::optional<std::string>(), [&] { return value(key, status); });
}

int32_t CProperties::GetPropertyInt(std::string_view key, int32_t otherwise, CPropsStatus& status) {
    const std::optional<std::string> text = GetProperty(key, status);
    if (!text) return otherwise;
    char* end;
    errno = 0;
    const long number = strtol(text->c_str(), &end, 0);
    const bool isNumber = end != text->c_str() && errno == 0;
    return isNumber && number >= INT32_MIN && number <= INT32_MAX ? static_cast<int32_t>(number)
                                                                  : otherwise;
}

int32_t CProperties::GetPropertyTime(std::string_view key, char unit, int32_t otherwise,
                                     CPropsStatus& status) {
    const std::optional<std::string> text = GetProperty(key, status);
    if (!text) return secondsOf(otherwise, unit);
    char* end;
    const long long number = strtoll(text->c_str(), &end, 10);
    const char given = *end && !IsSpaceChar(*end) ? *end : unit;
    if (end == text->c_str() || number < 0 || TimePropertyFactor(given) == 0)
        return secondsOf(otherwise, unit);
    return secondsOf(number, given);
}

bool CProperties::GetPropertyBool(std::string_view key, bool otherwise, CPropsStatus& status) {
    const std::optional<std::string> text = GetProperty(key, status);
    if (!text) return otherwise;
    for (const char* word : {"true", "yes", "y", "1"})
        if (SafeEqualNoCase(*text, word)) return true;
    for (const char* word : {"false", "no", "n", "0"})
        if (SafeEqualNoCase(*text, word)) return false;
    return otherwise;
}

std::string CProperties::rawList(std::string_view key, std::string_view defaultList,
                                 CPropsStatus& status) {
    if (!MatchKey(key)) {
        if (!isInclude(defaultList)) return std::string(defaultList);
        m_properties.push_back({std::string(key), std::string(defaultList), {}, false});
    }
    Property& property = *MatchKey(key);
    status = readInclude(property);
    return status == CPROPS_SUCCESS ? property.rawValue : std::string();
}

std::vector<std::string> CProperties::GetValueList(std::string_view key, CPropsStatus& status) {
    return guarded(status, std::vector<std::string>(), [&] {
        const std::string list = rawList(key, {}, status);
        std::vector<std::string> items;
        for (const std::string_view item : splitList(list)) items.push_back(withoutEscapes(item));
        return items;
    });
}

bool CProperties::IsStringInPropertyList(std::string_view key, std::string_view text,
                                         std::string_view defaultList, bool wildcards,
                                         CPropsStatus& status) {
    return guarded(status, false, [&] {
        if (text.empty()) return false;
        const std::string list = rawList(key, defaultList, status);
        for (std::string_view item : splitList(list)) {
            const bool excludes = wildcards && item.starts_with('!');
            if (excludes) item.remove_prefix(1);
            if (wildcards ? matchesPattern(item, text) : withoutEscapes(item) == text)
                return !excludes;
        }
        return false;
    });
}

bool CProperties::IsIntegerInPropertyList(std::string_view key, int32_t number,
                                          std::string_view defaultList, CPropsStatus& status) {
    return guarded(status, false, [&] {
        const std::string list = rawList(key, defaultList, status);
        for (const char* item = list.c_str(); item; item = strchr(item, ',')) {
            if (*item == ',') ++item;
            int first, last;
            const int found = sscanf(item, "%d - %d", &first, &last);
            if (found == 1) last = first;
            if (found >= 1 && number >= first && number <= last) return true;
        }
        return false;
    });
}

std::vector<std::string> CProperties::GetPropertyKeys(std::string_view prefix,
                                                      CPropsStatus& status) const {
    return guarded(status, std::vector<std::string>(), [&] {
        std::vector<std::string> keys;
        for (auto property = m_properties.rbegin(); property != m_properties.rend(); ++property)
            if (property->name.starts_with(prefix)) keys.push_back(property->name);
        return keys;
    });
}

void CProperties::SetProperty(std::string_view key, std::string_view value, CPropsStatus& status) {
    guarded(status, false, [&] {
        m_properties.push_back({std::string(key), std::string(value), {}, false});
        return true;
    });
}
