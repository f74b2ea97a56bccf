#include "base/foundation/properties.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdlib>
#include <iostream>
#include <unordered_map>

#include "base/foundation/config_variables.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/log_config.h"
#include "base/foundation/logger.h"
#include "base/foundation/property_syntax.h"
#include "base/foundation/setting.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/secure_open.h"

namespace zorv {

static LogCategory logger("util.properties");

namespace {

constexpr const char* CONFIGURATION_FILE = "/etc/velmorix/velmorix.conf";
constexpr std::string_view FILE_REFERENCE = "file:";

std::atomic<bool> dumpDebug{false};

struct TimeUnit {
    char letter;
    int64_t seconds;
};
constexpr TimeUnit TIME_UNITS[] = {
    {'s', 1},       {'m', 60},        {'h', 3600},       {'d', 86'400},
    {'w', 604'800}, {'M', 2'628'000}, {'y', 31'536'000},
};
constexpr int64_t LONGEST_TIME = 100 * 31'536'000LL;

// 0 for a letter that is no unit.
int64_t timeFactor(char unit) {
    for (const auto& row : TIME_UNITS)
        if (row.letter == unit) return row.seconds;
    LOG(logger, WARN, "Bad unit specification in property file: %c", unit);
    return 0;
}

// The facts of this host that `$NAME` can refer to, read from the settings on first use.
class HostVariables final {
public:
    // Empty when there is no such variable.
    std::string get(std::string_view name) {
        for (const auto& [variable, setting] : SETTINGS)
            if (name == variable) return loadVariable(setting);
        return {};
    }

private:
    static constexpr std::pair<const char*, const char*> SETTINGS[] = {
        {"JOINNAME", "host"}, {"PREW2KNAME", "prew2k.host"}, {"SITE", "site"},
        {"DOMAIN", "domain"}, {"ZONE", "zonename"},
    };

    const std::string& loadVariable(const std::string& setting) {
        const auto [entry, isNew] = m_known.try_emplace(setting, "<unknown>");
        if (!isNew) return entry->second;
        try {
            entry->second = loadSettingFileOnly(setting);
            if (setting == "zonename") entry->second = firstName(entry->second);
        } catch (const ZORVException&) {
        }
        return entry->second;
    }

    // A zone may be known by its distinguished name.
    static std::string firstName(const std::string& zone) {
        size_t start = zone.find("CN=");
        if (start == zone.npos) start = zone.find("OU=");
        if (start == zone.npos) return zone;
        start += 3;
        const size_t comma = zone.find(',');
        return comma < start ? zone.substr(start) : zone.substr(start, comma - start);
    }

    std::map<std::string, std::string> m_known;
};

struct Refusal {
    int reason;
    const char* problem;
    const char* advice;
};
constexpr Refusal REFUSALS[] = {
    {SECURE_OPEN_NOT_ROOT_OWNED, "is not owned by root",
     "Please change its owner to root to enhance security."},
    {SECURE_OPEN_WRITABLE_BY_OTHERS, "is world writable",
     "Please ensure the file is not world writable to enhance security."},
    {SECURE_OPEN_SYMBOLIC_LINK, "is symlink", "Please ensure the file is not symlink"},
    {SECURE_OPEN_HARD_LINKS, "has more than one hardlinks",
     "Please ensure the file has only one hardlink"},
    {SECURE_OPEN_NOT_REGULAR, "is not a regular file", "Please ensure the file is a regular file."},
};

std::string refusalMessage(const std::string& path, const std::string& key, int reason) {
    for (const auto& row : REFUSALS)
        if (row.reason == reason)
            return VS("Config file [%s] %s. Skip reading config file for property %s. %s",
                      path.c_str(), row.problem, key.c_str(), row.advice);
    if (reason == SECURE_OPEN_MISSING) return VS("Config file [%s] does not exist.", path.c_str());
    if (reason == SECURE_OPEN_NO_PERMISSION)
        return VS(
            "No permission to access config file [%s]. Skip reading config file for property "
            "%s. Please ensure the file is accessible.",
            path.c_str(), key.c_str());
    return VS(
        "Cannot open config file [%s] due to unknown error. Skip reading config file for "
        "property %s (status=%d).",
        path.c_str(), key.c_str(), reason);
}

// Reads a list file. Returns nothing when the file can't be used, and `problem` then says why; only
// the missing file of a default is no problem. A list that the configuration names must not vanish
// silently, since it may be a deny list.
std::optional<ValueList> readListFile(const std::string& path, const std::string& key,
                                      bool isDefault, std::string& problem) {
    try {
        return readValueListFile(readSecureFile(path));
    } catch (const FileSecurityException& refused) {
        const std::string message = refusalMessage(path, key, refused.reason());
        if (isDefault && refused.reason() == SECURE_OPEN_MISSING) {
            LOG(logger, DEBUG, "%s", message.c_str());
            return std::nullopt;
        }
        problem = message;
    } catch (const SystemException&) {
        problem = "Unable to open property values file: " + path;
    }
    return std::nullopt;
}

std::optional<ValueList> readList(const std::string& source, const std::string& key, bool isDefault,
                                  std::string& problem) {
    if (source.empty()) return std::nullopt;
    if (!Properties::isFileReference(source)) return splitValueList(source);
    return readListFile(Properties::getFileNameFromFileReference(source), key, isDefault, problem);
}

void logList(const std::string& key, const ValueList& items) {
    if (!logger.isLevelEnabled(Logger::TRACE)) return;
    std::string text = key + ": ";
    for (const auto& item : items) text.append("(").append(item).append("), ");
    LOG(logger, DEBUG, "Property list %s", text.c_str());
}

}  // namespace

ValueList readValueListFile(std::string_view text) {
    if (text.starts_with(BYTE_ORDER_MARK)) text.remove_prefix(BYTE_ORDER_MARK.size());
    ValueList items;
    for (const std::string& line : splitChar(text, '\n')) {
        const std::string item = trim(line);
        if (!item.empty() && item[0] != '#' && item[0] != '!') items.push_back(removeQuotes(item));
    }
    return items;
}

std::string Properties::getProperty(std::string_view key, std::string_view otherwise) const {
    const std::lock_guard hold(m_propProtect);
    const auto found = m_values.find(key);
    return found == m_values.end() ? std::string(otherwise) : found->second.text;
}

bool Properties::getBool(std::string_view key, bool otherwise) const {
    const std::string value = lower(getProperty(key));
    if (value == "true" || value == "yes" || value == "1") return true;
    if (value == "false" || value == "no" || value == "0") return false;
    return otherwise;
}

int Properties::getInt(std::string_view key, int otherwise) const {
    const std::string value = getProperty(key);
    if (value.empty()) return otherwise;
    return static_cast<int>(std::clamp<int64_t>(stringToInt64(value), INT_MIN, INT_MAX));
}

unsigned Properties::getUInt(std::string_view key, unsigned otherwise) const {
    const std::string value = getProperty(key);
    return value.empty() ? otherwise : strToUInt(value);
}

int64_t Properties::getTime(std::string_view key, char defaultUnit, int64_t otherwise) const {
    const auto seconds = [](int64_t number, int64_t factor) {
        return number == -1 ? -1 : std::min(number, LONGEST_TIME / factor) * factor;
    };
    const int64_t defaultFactor = timeFactor(defaultUnit);
    if (defaultFactor == 0) return 0;
    const int64_t defaultResult = seconds(otherwise, defaultFactor);

    const std::string value = getProperty(key);
    char* unit;
    const int64_t number = strtoll(value.c_str(), &unit, 10);
    if (unit == value.c_str()) return defaultResult;
    if (number < -1) {
        LOG(logger, WARN,
            "Negative time specification in property file for %s is ignored.  Using default.",
            std::string(key).c_str());
        return defaultResult;
    }
    const int64_t factor = number == -1 || !*unit ? defaultFactor : timeFactor(*unit);
    if (factor == 0) return defaultResult;
    const int64_t result = seconds(number, factor);
    LOG(logger, TRACE, "%s: %ld seconds", std::string(key).c_str(), static_cast<long>(result));
    return result;
}

std::chrono::seconds Properties::getTimeout(std::string_view key, int64_t otherwise) const {
    const int64_t seconds = getTime(key, 's', otherwise);
    return std::chrono::seconds(seconds < 0 ? LONGEST_TIME : seconds);
}

Properties::List Properties::findList(std::string_view key, std::string_view otherwise) const {
    std::string own;
    std::string lastProblem;
    uint64_t version;
    {
        const std::lock_guard hold(m_propProtect);
        const auto known = m_stringListCache.find(key);
        if (known != m_stringListCache.end()) {
            const List& list = known->second;
            const bool sameDefault = !list.lastDefault || *list.lastDefault == otherwise;
            if (sameDefault && list.problem.empty()) return list;
            lastProblem = list.problem;
        }
        if (const auto found = m_values.find(key); found != m_values.end())
            own = found->second.fileForm;
        version = m_version;
    }

    const std::string name(key);
    List list;
    std::optional<ValueList> items = readList(own, name, own == otherwise, list.problem);
    if (!items) {
        list.lastDefault = otherwise;
        if (own != otherwise) items = readList(*list.lastDefault, name, true, list.problem);
    }
    if (!list.problem.empty() && list.problem != lastProblem)
        LOG(logger, ERROR, "%s", list.problem.c_str());
    list.items = std::make_shared<const ValueList>(std::move(items).value_or(ValueList()));
    logList(name, *list.items);

    const std::lock_guard hold(m_propProtect);
    if (version == m_version) m_stringListCache.insert_or_assign(name, list);
    return list;
}

ValueListPtr Properties::getValueList(std::string_view key, std::string_view otherwise) const {
    return findList(key, otherwise).items;
}

ValueListPtr Properties::getTrustedValueList(std::string_view key,
                                             std::string_view otherwise) const {
    List list = findList(key, otherwise);
    if (!list.problem.empty()) throw ConfFileException(std::move(list.problem));
    return list.items;
}

bool Properties::keyExists(std::string_view key) const {
    const std::lock_guard hold(m_propProtect);
    return m_values.contains(key);
}

PropertyMap Properties::getMap(std::string_view prefix) const {
    PropertyMap result;
    const std::lock_guard hold(m_propProtect);
    for (auto entry = m_values.lower_bound(prefix);
         entry != m_values.end() && startsWith(entry->first, prefix, Case::ignored); ++entry)
        result.emplace_hint(result.end(), entry->first, entry->second.text);
    return result;
}

std::string Properties::makeKey(std::string_view prefix, std::string_view name,
                                std::string_view suffix) {
    std::string key(prefix.empty() ? "quorad" : prefix);
    key.append(".").append(name);
    if (!suffix.empty()) key.append(".").append(suffix);
    return key;
}

bool Properties::isFileReference(std::string_view value) {
    return removeEscapes(value).starts_with(FILE_REFERENCE);
}

std::string Properties::getFileNameFromFileReference(std::string_view value) {
    const std::string reference = removeEscapes(value);
    return reference.starts_with(FILE_REFERENCE) ? reference.substr(FILE_REFERENCE.size()) : "";
}

References Properties::references() const {
    const std::lock_guard hold(m_propProtect);
    return m_references;
}

void Properties::set(std::string_view key, Value value) {
    if (key.empty()) return;
    const std::lock_guard hold(m_propProtect);
    m_values.insert_or_assign(std::string(key), std::move(value));
    markChanged(key);
}

void Properties::markChanged(std::string_view key) {
    m_changed.emplace(key);
    if (const auto list = m_stringListCache.find(key); list != m_stringListCache.end())
        m_stringListCache.erase(list);
    ++m_version;
}

void Properties::setProperty(std::string_view key, std::string_view value) {
    set(key, {std::string(value), {}});
}

void Properties::setDefaultValue(std::string_view key, std::string_view value) {
    if (key.empty()) return;
    const std::lock_guard hold(m_propProtect);
    Value& current = m_values[std::string(key)];
    if (!current.text.empty()) return;
    current = {std::string(value), {}};
    markChanged(key);
}

void Properties::deleteProperty(std::string_view key) {
    const std::lock_guard hold(m_propProtect);
    const auto found = m_values.find(key);
    if (found == m_values.end()) return;
    m_values.erase(found);
    markChanged(key);
}

void Properties::setValueList(std::string_view key, const ValueList& items) {
    const References kept = references();
    ValueList escaped;
    escaped.reserve(items.size());
    for (const auto& item : items)
        escaped.push_back(item.empty() ? "\"\"" : escapeValue(item, kept));
    set(key, {joinStrings(items, " "), joinStrings(escaped, " ")});
}

bool Properties::addValueList(std::string_view key, const ValueList& items) {
    const std::lock_guard hold(m_listChange);
    ValueList all = *getTrustedValueList(key);
    all.insert(all.end(), items.begin(), items.end());
    std::ranges::sort(all);
    all.erase(std::unique(all.begin(), all.end()), all.end());
    if (joinStrings(all, " ") == getProperty(key)) return false;
    setValueList(key, all);
    return true;
}

bool Properties::delValueList(std::string_view key, const ValueList& items) {
    const std::lock_guard hold(m_listChange);
    std::unordered_map<std::string_view, size_t> unwanted;
    for (const auto& item : items) ++unwanted[item];
    ValueList rest;
    const ValueListPtr current = getTrustedValueList(key);
    for (const auto& item : *current) {
        const auto found = unwanted.find(item);
        if (found == unwanted.end() || found->second == 0)
            rest.push_back(item);
        else
            --found->second;
    }
    if (rest.size() == current->size()) return false;
    setValueList(key, rest);
    return true;
}

bool Properties::load(const std::string& path, References references) {
    return load(path, references, false);
}

bool Properties::reload() { return load(CONFIGURATION_FILE, References::expand, true); }

bool Properties::load(const std::string& path, References references, bool replace) {
    const std::lock_guard hold(m_fileMutex);
    int refused;
    const Descriptor file(OpenForReading(path.c_str(), &refused));
    std::string text;
    if (file < 0 || readAll(file, &text) != 0) {
        LOG(logger, ERROR, "Unable to load property file: %s", path.c_str());
        return false;
    }
    readEntries(text, references, replace);
    return true;
}

void Properties::loadText(std::string_view text, References references) {
    const std::lock_guard hold(m_fileMutex);
    readEntries(text, references, false);
}

void Properties::readEntries(std::string_view text, References references, bool replace) {
    Values values;
    HostVariables host;
    const auto earlierValue = [&](const std::string& name) -> std::string {
        if (const auto found = values.find(name); found != values.end())
            return found->second.fileForm;
        if (replace) return {};
        const std::lock_guard hold(m_propProtect);
        const auto found = m_values.find(name);
        return found == m_values.end() ? "" : found->second.fileForm;
    };
    const auto valueOf = [&](const std::string& name) {
        std::string value = host.get(name);
        if (value.empty()) {
            const std::optional<std::string> variable = configVariable(name);
            value = variable ? *variable : earlierValue(name);
        }
        return removeQuotes(value);
    };
    while (!text.empty()) {
        auto property = getPropertyFromLine(getLine(text));
        if (!property) continue;
        std::string fileForm = references == References::expand
                                   ? expandReferences(property->value, valueOf)
                                   : markReferences(property->value);
        std::string plain = plainValue(fileForm);
        values.insert_or_assign(std::move(property->key),
                                Value{std::move(plain), std::move(fileForm)});
    }

    {
        const std::lock_guard hold(m_propProtect);
        if (replace) {
            m_values.swap(values);
            m_changed.clear();
        } else {
            for (const auto& [key, value] : values) m_changed.erase(key);
            m_values.merge(values);
            // `merge` leaves in `values` the entries whose keys existed already.
            for (auto& [key, value] : values) m_values.find(key)->second = std::move(value);
        }
        m_references = references;
        m_loaded = true;
        m_stringListCache.clear();
        ++m_version;
    }
    if (replace) ReconfigureLevels(getMap("log"));
    const Logger::LogLevel level = dumpDebug ? Logger::DEBUG : Logger::TRACE;
    if (!logger.isLevelEnabled(level)) return;
    for (const auto& [key, value] : getMap(""))
        logger.logger().log(level, __FILE__, __LINE__, __func__, "property: %s=%s", key.c_str(),
                            value.c_str());
}

void Properties::store(std::ostream& stream, std::string_view header) const {
    if (!header.empty()) stream << '#' << header << '\n';
    for (const auto& [key, value] : getMap("")) stream << key << '=' << value << '\n';
}

void Properties::dump() const { store(std::cerr, "Properties dump"); }

void Properties::setDumpDebug(bool atDebug) { dumpDebug = atDebug; }

Properties& Props(bool reload) {
    static Properties& properties = *new Properties;
    static std::atomic<bool> ready{false};
    if (ready.load(std::memory_order_acquire)) {
        if (reload) properties.reload();
        return properties;
    }

    // Other threads wait for the first load. The loading thread may call `Props` again, for
    // instance to write a log line, and then gets the entries that are loaded so far.
    static std::recursive_mutex& firstLoad = *new std::recursive_mutex;
    const std::lock_guard hold(firstLoad);
    static bool begun = false;
    if (!begun) {
        begun = true;
        if (!properties.reload()) ReconfigureLevels({});
        ready.store(true, std::memory_order_release);
    }
    return properties;
}

}  // namespace zorv
