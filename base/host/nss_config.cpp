#include "base/host/nss_config.h"

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("util.configfiles");

constexpr char AUDIT_SERVICE[] = "velmorta";
constexpr std::string_view INSERTED_SERVICE = " velmorix ";
constexpr std::string_view BLANKS = " \t";
constexpr std::string_view DELIMITERS = " \t:";
// A line that is commented out has the marker on the line above it, and the prefix in front.
constexpr std::string_view COMMENTED_OUT_MARKER = "#VXQ commented";
constexpr std::string_view COMMENTED_OUT_PREFIX = "#VXQ ";

constexpr size_t npos = std::string::npos;

enum class Edited { always, whenListed, whenListedAndInZone };
enum class Which { firstLine, firstLineOrNew, everyLine };

constexpr struct Database {
    const char* name;
    Edited edited;
    Which lines;
} DATABASES[] = {
    {"passwd", Edited::always, Which::firstLineOrNew},
    {"group", Edited::always, Which::firstLineOrNew},
    {"shadow", Edited::always, Which::firstLine},
    {"initgroups", Edited::always, Which::everyLine},
    {"hosts", Edited::whenListed, Which::firstLine},
    {"netgroup", Edited::whenListedAndInZone, Which::everyLine},
    {"protocols", Edited::whenListedAndInZone, Which::everyLine},
    {"rpc", Edited::whenListedAndInZone, Which::everyLine},
    {"ethers", Edited::whenListedAndInZone, Which::everyLine},
    {"aliases", Edited::whenListedAndInZone, Which::everyLine},
    {"services", Edited::whenListedAndInZone, Which::everyLine},
    {"networks", Edited::whenListedAndInZone, Which::everyLine},
};

bool isOneOf(char c, std::string_view characters) { return characters.find(c) != npos; }

// The position behind "NAME:" when the line is that database's, else `npos`.
size_t findSources(std::string_view line, std::string_view database) {
    const std::string key = std::string(database) + ":";
    const size_t start = line.find_first_not_of(DELIMITERS);
    return start != npos && line.substr(start).starts_with(key) ? start + key.size() : npos;
}

// The position of the service as a word of its own, before any comment; else `npos`.
size_t findService(std::string_view line, std::string_view service) {
    line = line.substr(0, line.find('#'));
    for (size_t at = line.find(service); at != npos; at = line.find(service, at + 1)) {
        const size_t end = at + service.size();
        if ((at == 0 || isOneOf(line[at - 1], DELIMITERS)) &&
            (end == line.size() || isOneOf(line[end], DELIMITERS)))
            return at;
    }
    return npos;
}

// Returns whether the line is that database's.
bool ProcessNSSLine(std::string& line, const char* database) {
    const size_t sources = findSources(line, database);
    if (sources == npos) return false;
    if (findService(line, NSS_SERVICE) != npos) return true;
    const std::string reaction = GetNSSReaction(database);
    LOG(logger, DEBUG, "adding ' %s ' to %s: line in %s, using reaction %s", NSS_SERVICE, database,
        NSSWITCH_CONF, reaction.c_str());
    line.insert(sources, std::string(INSERTED_SERVICE) + reaction);
    return true;
}

bool isEdited(const Database& database) {
    if (database.edited == Edited::always) return true;
    const ValueListPtr listed = Props().getValueList("quorad.autoedit.nss.xmaps");
    return listContains(*listed, database.name, Case::exact) &&
           (database.edited == Edited::whenListed || zoneSuppliesExtraMaps());
}

void addService(Lines& lines, const Database& database) {
    for (std::string& line : lines)
        if (ProcessNSSLine(line, database.name) && database.lines != Which::everyLine) return;
    if (database.lines == Which::firstLineOrNew)
        lines.push_back(VS("%s: %s files", database.name, NSS_SERVICE));
}

// The position behind the reaction that follows `position` and behind its blank; `position` itself
// when no reaction follows.
size_t skipReaction(std::string_view sources, size_t position) {
    const size_t open = sources.find_first_not_of(BLANKS, position);
    if (open == npos || sources[open] != '[') return position;
    const size_t close = sources.find_first_of("[]", open + 1);
    if (close == npos || sources[close] != ']') {
        LOG(logger, DEBUG, "Reaction is unclosed");
        return position;
    }
    return close + 1 + (close + 1 < sources.size() && isOneOf(sources[close + 1], BLANKS));
}

std::string withoutService(const std::string& line) {
    size_t start = findService(line, NSS_SERVICE);
    if (start == npos) return line;
    std::string sources = line.substr(0, line.find('#'));
    const std::string comment = line.substr(sources.size());
    size_t end = start + std::string_view(NSS_SERVICE).size();
    if (start > 0 && std::string_view(sources).substr(start - 1).starts_with(INSERTED_SERVICE)) {
        --start;
        ++end;
    }
    sources.erase(start, skipReaction(sources, end) - start);
    const bool isSeparated = (start > 0 && isOneOf(sources[start - 1], BLANKS)) ||
                             (start < sources.size() && isOneOf(sources[start], BLANKS));
    if (!isSeparated) sources.insert(start, " ");
    if (!comment.empty() && !isOneOf(sources.back(), BLANKS)) sources += ' ';
    return sources + comment;
}

std::string RestoreNSSLine(const std::string& line) {
    if (line.starts_with(COMMENTED_OUT_PREFIX)) return line.substr(COMMENTED_OUT_PREFIX.size());
    return withoutService(line);
}

// Returns whether the line is the one that enables or disables that cache.
bool disableCache(std::string& line, std::string_view database) {
    const std::vector<std::string> words = tokenize(line, BLANKS);
    if (words.size() < 2 || words[0] != "enable-cache" || words[1] != database) return false;
    if (words.size() == 2)
        line += isOneOf(line.back(), BLANKS) ? "no" : " no";
    else
        line.replace(line.find_first_not_of(BLANKS, line.find(database) + database.size()),
                     words[2].size(), "no");
    return true;
}

bool readSXConfigured() {
    LOG(logger, DEBUG, "Reading %s", NSSWITCH_CONF);
    for (const std::string& line : splitLines(readFile(NSSWITCH_CONF)))
        if (findSources(line, "passwd") != npos) return findService(line, AUDIT_SERVICE) != npos;
    return false;
}

}  // namespace

Lines DoNSSConfig(Lines lines) {
    for (const Database& database : DATABASES)
        if (isEdited(database)) addService(lines, database);
    return lines;
}

Lines commentOutNSSLines(const Lines& lines, std::string_view database) {
    Lines edited;
    for (std::string line : lines) {
        if (findSources(line, database) != npos) {
            LOG(logger, DEBUG, "commenting out %s: line in %s", std::string(database).c_str(),
                NSSWITCH_CONF);
            edited.push_back(std::string(COMMENTED_OUT_MARKER) + " out by " + NSS_SERVICE);
            line.insert(0, COMMENTED_OUT_PREFIX);
        }
        edited.push_back(std::move(line));
    }
    return edited;
}

Lines restoreNSSFile(Lines lines) {
    Lines restored;
    for (const std::string& line : lines)
        if (!isCommentLine(line) || line.find(COMMENTED_OUT_MARKER) == npos)
            restored.push_back(RestoreNSSLine(line));
    return restored;
}

Lines DoNSCDConfig(Lines lines) {
    for (const std::string database : {"passwd", "group"}) {
        const auto disable = [&](std::string& line) { return disableCache(line, database); };
        if (std::ranges::none_of(lines, disable))
            lines.push_back("enable-cache " + database + " no");
    }
    return lines;
}

std::string GetNSSReaction(std::string_view database) {
    if (database == "passwd" || database == "group" || database == "shadow") return {};
    const std::string name(database);
    const std::string otherwise = name == "netgroup" ? "[NOTFOUND=return] " : "";
    const std::string reaction =
        Props().getProperty("quorad.autoedit.nss." + name + ".reaction", otherwise);
    if (reaction == otherwise) return reaction;
    const size_t open = reaction.find('['), close = reaction.find(']');
    if (close != npos && open < close && reaction.find('[', open + 1) > close)
        return reaction.substr(open, close + 1 - open) + " ";
    LOG(logger, WARN,
        "Ignore invalid NSS reaction '%s' specified for '%s'! Please append valid NSS reaction "
        "manually after ' %s '.",
        reaction.c_str(), name.c_str(), NSS_SERVICE);
    return {};
}

bool zoneSuppliesExtraMaps() {
    const std::string schema = loadSettingWithDefault("schema", "");
    return schema != "NULL" && schema != "NULL_AUTO";
}

bool IsSXConfigured(bool force) {
    static std::mutex mutex;
    static std::optional<std::filesystem::file_time_type> readAt;
    static bool configured = false;

    const std::lock_guard hold(mutex);
    std::error_code error;
    const auto changedAt = std::filesystem::last_write_time(NSSWITCH_CONF, error);
    if (error) return false;
    if (changedAt == readAt && !force) {
        LOG(logger, DEBUG, "Using cached result %d for %s", configured, NSSWITCH_CONF);
        return configured;
    }
    try {
        configured = readSXConfigured();
    } catch (const SystemException&) {
        return false;
    }
    readAt = changedAt;
    LOG(logger, DEBUG, "Cache result %d for %s", configured, NSSWITCH_CONF);
    return configured;
}

bool IsSXConfiguredInConfigLine(std::string_view line) {
    LOG(logger, DEBUG, "The configLine is '%s'", std::string(line).c_str());
    return findSources(line, "passwd") != npos && findService(line, AUDIT_SERVICE) != npos;
}

}  // namespace zorv
