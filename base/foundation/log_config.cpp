/*
 * Turns the properties into settings for the loggers and for the log's destination.
 * `ReconfigureLevels` lets a `Reader` collect levels, facilities and further values in one map by
 * category, in which the empty name stands for the root. It hands the map to `Logger::configure`,
 * then sets the destination, and logs the collected complaints after that. The levels must be read
 * first, because `readLevels` replaces the whole entry of the log's own category.
 */
#include "base/foundation/log_config.h"

#include <syslog.h>

#include <cstdlib>
#include <vector>

#include "base/foundation/circular_buffer.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/log_writer.h"
#include "base/foundation/logger.h"
#include "base/foundation/process.h"

namespace zorv {

namespace {

constexpr const char* DEFAULT_LOG_FILE = "/var/log/velmorix.log";
constexpr int MOST_LINES_HELD_BACK = 512;

struct Facility {
    const char* name;
    int code;
};

constexpr Facility FACILITIES[] = {
    {"auth", LOG_AUTH},     {"authpriv", LOG_AUTHPRIV}, {"cron", LOG_CRON},
    {"daemon", LOG_DAEMON}, {"ftp", LOG_FTP},           {"kern", LOG_KERN},
    {"lpr", LOG_LPR},       {"mail", LOG_MAIL},         {"news", LOG_NEWS},
    {"syslog", LOG_SYSLOG}, {"user", LOG_USER},         {"uucp", LOG_UUCP},
    {"local0", LOG_LOCAL0}, {"local1", LOG_LOCAL1},     {"local2", LOG_LOCAL2},
    {"local3", LOG_LOCAL3}, {"local4", LOG_LOCAL4},     {"local5", LOG_LOCAL5},
    {"local6", LOG_LOCAL6}, {"local7", LOG_LOCAL7},
};

int facilityFromName(std::string_view name) {
    for (const Facility& facility : FACILITIES)
        if (equalNoCase(name, facility.name)) return facility.code;
    // Unknown names give -1 and not 0, because LOG_KERN is 0.
    return -1;
}

bool isOneOf(std::string_view value, std::initializer_list<const char*> words) {
    return listContains(words, value, Case::ignored);
}

// Reads the log's settings. What is wrong with them is reported once they are in force.
class Reader final {
public:
    // Keeps a reference to `properties`, which must outlive the reader.
    explicit Reader(const PropertyMap& properties) : m_properties(properties) {}

    void readLevels() {
        // Set before the "log.*" keys are read, so that "log.com.velmora.logger" can still change
        // the level.
        m_settings["com.velmora.logger"] = {Logger::WARN, Logger::WARN, LOG_AUTH, -1};
        const std::string level = get("log");
        root().level = levelFromName(level);
        if (root().level == -1) {
            warn("Illegal value for property 'log': '%s'. Using 'INFO'.", level.c_str());
            root().level = Logger::INFO;
        }
        forEachCategory("log", "Illegal log name: '%s'",
                        [&](LoggerSettings& category, auto& key, auto& value) {
                            const int wanted = levelFromName(value);
                            // An unknown level leaves the category's level as it was, though its
                            // entry in the map exists from now on.
                            if (wanted == -1)
                                warn("Illegal log level. Property: '%s', value: '%s'", key.c_str(),
                                     value.c_str());
                            else
                                category.level = wanted;
                        });
        // Set after the loop, so that a key "log.client" has no effect on the level.
        m_settings["client"].level = Logger::TRACE;
    }

    void readFacilities() {
        // The program's own key comes second and so wins over "*". An empty value keeps what the
        // first round set, but an unknown name gives LOG_AUTH even when "*" named a valid
        // facility.
        for (const std::string& program : {std::string("*"), processName()}) {
            const std::string key = PN::LOGGER_FACILITY + ("." + program);
            const std::string name = get(key);
            if (name.empty()) continue;
            root().facility = facilityFromName(name);
            if (root().facility != -1) continue;
            warn("Illegal value facility name: '%s' for '%s'. Using '%s'.", name.c_str(),
                 key.c_str(), "auth");
            root().facility = LOG_AUTH;
        }
        forEachCategory(PN::LOGGER_FACILITY, "Illegal facility name: '%s'",
                        [&](LoggerSettings& category, auto& key, auto& value) {
                            category.facility = facilityFromName(value);
                            if (category.facility == -1)
                                warn("Illegal log facility. Property: '%s', value: '%s'",
                                     key.c_str(), value.c_str());
                        });
    }

    void readShowMore() {
        // Negative values are raised to 0 here; a category with an empty value gets -1 instead.
        root().showMore = std::max(0, number(PN::LOGGER_SHOWMORE, 0));
        forEachCategory(PN::LOGGER_SHOWMORE, "Illegal log name: '%s'",
                        [&](LoggerSettings& category, auto& key, auto&) {
                            category.showMore = number(key, -1);
                        });
    }

    void readRingLevels() {
        root().ringLevel = levelFromName(get(PN::LOGGER_MEMORY_LOG));
        if (root().ringLevel == -1) {
            warn("%s", "Circular buffer log level cannot be NONE. Using 'INFO'.");
            root().ringLevel = Logger::INFO;
        }
        forEachCategory(PN::LOGGER_MEMORY_LOG, "Illegal log.memory name: '%s'",
                        [&](LoggerSettings& category, auto&, auto& value) {
                            category.ringLevel = levelFromName(value);
                        });
    }

    LogFileSettings file() const {
        LogFileSettings file;
        // An unset destination and "syslog" both leave the path empty, which
        // `reconfigureDestination` takes as the system log. "file" selects the default path, and
        // other text is itself the path.
        const std::string destination = get(PN::LOGGER_DESTINATION);
        if (destination == "file")
            file.path = DEFAULT_LOG_FILE;
        else if (destination != "syslog")
            file.path = destination;

        // Widened before the shift, since 2048 megabytes are 2^31 bytes, more than an int holds.
        // Zero and negative values keep the default.
        if (const int megabytes = number(PN::LOGGER_FILE_MAXSIZE, 0); megabytes > 0)
            file.maximumSize = int64_t{megabytes} << 20;
        // Here 0 counts as a setting: it turns rotation off.
        if (const int count = number(PN::LOGGER_FILE_MAXCOUNT, -1); count >= 0)
            file.maximumCount = count;
        // A value of 1000 becomes 512; a negative or missing one keeps the default.
        if (const int lines = number(PN::LOGGER_FILE_FLUSH_FREQUENCY, -1); lines >= 0)
            file.flushFrequency = std::min(lines, MOST_LINES_HELD_BACK);
        file.zip = isTrue(PN::LOGGER_FILE_ZIP_BACKUP);
        return file;
    }

    bool opensSystemLog() const {
        // An unset key means yes here, whereas `isTrue` takes an unset key as no.
        return !isOneOf(get(PN::LOGGER_OPENLOG + ("." + processName())), {"false", "no", "0"});
    }

    bool isTrue(const char* key) const { return isOneOf(get(key), {"true", "yes", "1"}); }

    const std::map<std::string, LoggerSettings>& settings() const { return m_settings; }
    const std::vector<std::string>& warnings() const { return m_warnings; }

private:
    LoggerSettings& root() { return m_settings[""]; }

    std::string get(std::string_view key) const {
        const auto found = m_properties.find(key);
        return found == m_properties.end() ? "" : found->second;
    }

    int number(std::string_view key, int otherwise) const {
        const std::string value = get(key);
        // `atoi` gives 0 for text that doesn't begin with a number, so only a missing or empty
        // value yields `otherwise`.
        return value.empty() ? otherwise : atoi(value.c_str());
    }

    template <class First, class... Others>
    void warn(const char* format, First first, Others... others) {
        m_warnings.push_back(VS(format, first, others...));
    }

    // Calls `apply` for each key "PREFIX.CATEGORY".
    void forEachCategory(std::string prefix, const char* complaint, auto apply) {
        // The dot keeps "logger.x" from counting as a category of "log".
        prefix += '.';
        // Starts at the first key not below the prefix and stops at the first without it, which
        // relies on the map keeping such keys together.
        for (auto entry = m_properties.lower_bound(prefix);
             entry != m_properties.end() && startsWith(entry->first, prefix, Case::ignored);
             ++entry) {
            const auto& [key, value] = *entry;
            // For "log." the category would be empty, which is the root's entry; "log.client"
            // gives "client".
            if (key.size() == prefix.size())
                warn(complaint, key.c_str());
            else
                apply(m_settings[key.substr(prefix.size())], key, value);
        }
    }

    const PropertyMap& m_properties;
    std::map<std::string, LoggerSettings> m_settings;
    std::vector<std::string> m_warnings;
};

}  // namespace

void ReconfigureLevels(const PropertyMap& properties) {
    static LogCategory logger("com.velmora.logger");
    // Asked once, so that reading the ring levels and initialising the ring go by the same answer.
    const bool ringActivated = getCircularBuffer().isActivated();

    Reader reader(properties);
    reader.readLevels();
    reader.readFacilities();
    reader.readShowMore();
    if (ringActivated) reader.readRingLevels();
    Logger::configure(reader.settings());
    reconfigureDestination(reader.file(), reader.opensSystemLog());
    for (const std::string& warning : reader.warnings()) LOG(logger, WARN, "%s", warning.c_str());

    if (!ringActivated || !reader.isTrue(PN::LOGGER_MEMORY_ENABLED)) return;
    if (getCircularBuffer().init(logger.logger()))
        LOG(logger, INFO, "circular buffer has been enabled\n");
    else
        LOG(logger, WARN, "circular buffer is not enabled\n");
}

bool isProgramIgnored(std::string_view program) {
    // Program names must match in case, unlike the facility names and words above.
    return listContains(*Props().getValueList(PN::LOGGER_PROGRAM_IGNORE), program, Case::exact);
}

}  // namespace zorv
