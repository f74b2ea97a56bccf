#include "base/foundation/properties.h"

#include <cstdlib>
#include <fstream>

namespace zorv {

namespace {

constexpr const char* CONFIGURATION_FILE = "/etc/velmorix/velmorix.conf";
constexpr const char* BLANKS = " \t\n\r\v\f";

bool isOneOf(const std::string& value, std::initializer_list<const char*> words) {
    for (const char* word : words)
        if (strcasecmp(value.c_str(), word) == 0) return true;
    return false;
}

}  // namespace

void Properties::load(const std::string& path) {
    std::ifstream file(path);
    std::string line;
    while (std::getline(file, line)) {
        if (line.empty() || line[0] == '#' || line[0] == '!') continue;
        const size_t start = line.find_first_not_of(BLANKS);
        if (start == std::string::npos) continue;
        const size_t end = line.find_first_of(" \t:=", start);
        std::string& value = m_values[line.substr(start, end - start)];
        value.clear();
        if (end == std::string::npos) continue;
        const size_t first = line.find_first_not_of(" \t:=", end);
        if (first == std::string::npos) continue;
        value = line.substr(first, line.find_last_not_of(BLANKS) + 1 - first);
    }
}

std::string Properties::getProperty(std::string_view key, std::string_view otherwise) const {
    const std::lock_guard hold(m_mutex);
    const auto found = m_values.find(std::string(key));
    return std::string(found == m_values.end() ? otherwise : std::string_view(found->second));
}

bool Properties::getBool(std::string_view key, bool otherwise) const {
    const std::string value = getProperty(key);
    if (isOneOf(value, {"true", "yes", "1"})) return true;
    if (isOneOf(value, {"false", "no", "0"})) return false;
    return otherwise;
}

int Properties::getInt(std::string_view key, int otherwise) const {
    const std::string value = getProperty(key);
    return value.empty() ? otherwise : static_cast<int>(strtol(value.c_str(), nullptr, 10));
}

unsigned Properties::getUInt(std::string_view key, unsigned otherwise) const {
    const std::string value = getProperty(key);
    return value.empty() ? otherwise : static_cast<unsigned>(strtoul(value.c_str(), nullptr, 0));
}

int64_t Properties::getTime(std::string_view key, char defaultUnit, int64_t otherwise) const {
    const auto factor = [](char unit) -> int64_t {
        switch (unit) {
            case 's':
                return 1;
            case 'm':
                return 60;
            case 'h':
                return 3600;
            case 'd':
                return 86400;
            case 'w':
                return 604800;
            case 'M':
                return 2628000;
            case 'y':
                return 31536000;
            default:
                return 0;
        }
    };
    const std::string value = getProperty(key);
    char* end = nullptr;
    const int64_t number = strtol(value.c_str(), &end, 10);
    if (end == value.c_str()) return otherwise * factor(defaultUnit);
    return number == -1 ? -1 : number * factor(*end ? *end : defaultUnit);
}

ValueListPtr Properties::getValueList(std::string_view key, std::string_view otherwise) const {
    const std::string value = getProperty(key, otherwise);
    ValueList items;
    constexpr const char* separators = " \t\n\r\v\f,";
    for (size_t start = 0; (start = value.find_first_not_of(separators, start)) != value.npos;) {
        const size_t end = value.find_first_of(separators, start);
        items.push_back(value.substr(start, end - start));
        start = end;
        if (end == value.npos) break;
    }
    return std::make_shared<const ValueList>(std::move(items));
}

bool Properties::keyExists(std::string_view key) const {
    const std::lock_guard hold(m_mutex);
    return m_values.contains(std::string(key));
}

void Properties::setProperty(std::string_view key, std::string_view value) {
    const std::lock_guard hold(m_mutex);
    m_values[std::string(key)] = value;
}

Properties& Props(bool) {
    static Properties& properties = *[] {
        auto* made = new Properties;
        made->load(CONFIGURATION_FILE);
        return made;
    }();
    return properties;
}

}  // namespace zorv
