#include "base/host/nss_config.h"

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/config_keys.h"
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
enum class Missing { skip, add };

constexpr struct Database {
    const char* name;
    Edited edited;
    Missing missing = Missing::skip;
} DATABASES[] = {
    {"passwd", Edited::always, Missing::add},
    {"group", Edited::always, Missing::add},
    {"shadow", Edited::always},
    {"initgroups", Edited::always},
    {"hosts", Edited::whenListed},
    {"netgroup", Edited::whenListedAndInZone},
    {"protocols", Edited::whenListedAndInZone},
    {"rpc", Edited::whenListedAndInZone},
    {"ethers", Edited::whenListedAndInZone},
    {"aliases", Edited::whenListedAndInZone},
    {"services", Edited::whenListedAndInZone},
    {"networks", Edited::whenListedAndInZone},
};

// What the C library knows in a reaction. It rejects the whole file for anything else.
constexpr const char* REACTION_STATUSES[] = {"success", "notfound", "unavail", "tryagain"};
constexpr const char* REACTION_ACTIONS[] = {"return", "continue", "merge"};

bool isOneOf(char c, std::string_view characters) { return characters.find(c) != npos; }

// The position behind "NAME:" when the line is that database's, else `npos`. Blanks may precede the
// colon.
size_t findSources(std::string_view line, std::string_view database) {
    const size_t start = line.find_first_not_of(DELIMITERS);
    if (start == npos || !line.substr(start).starts_with(database)) return npos;
    const size_t colon = line.find_first_not_of(BLANKS, start + database.size());
    return colon != npos && line[colon] == ':' ? colon + 1 : npos;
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

// The place for the agent's service among the sources that start at `sources`. The audit service
// stays ahead when it is the first: it answers for the users of the sources behind it.
size_t findPlace(const std::string& line, size_t sources) {
    const size_t first = line.find_first_not_of(BLANKS, sources);
    if (first == npos || findService(line, AUDIT_SERVICE) != first) return sources;
    return skipReaction(line, first + std::string_view(AUDIT_SERVICE).size());
}

// Whether the text is a list such as "!NOTFOUND=return UNAVAIL=continue".
bool isReaction(const std::string& text) {
    std::string spaced;
    for (const char c : text) spaced += c == '=' ? " = " : std::string(1, c);
    const std::vector<std::string> words = tokenize(spaced, BLANKS);
    for (size_t i = 0; i < words.size(); i += 3) {
        const std::string status = words[i].substr(words[i].starts_with('!'));
        if (i + 2 >= words.size() || words[i + 1] != "=" ||
            !listContains(REACTION_STATUSES, status, Case::ignored) ||
            !listContains(REACTION_ACTIONS, words[i + 2], Case::ignored))
            return false;
    }
    return !words.empty();
}

// Returns whether the line is that database's.
bool ProcessNSSLine(std::string& line, const char* database) {
    const size_t sources = findSources(line, database);
    if (sources == npos) return false;
    if (findService(line, NSS_SERVICE) != npos) return true;
    const std::string reaction = GetNSSReaction(database);
    LOG(logger, DEBUG, "adding ' %s ' to %s: line in %s, using reaction %s", NSS_SERVICE, database,
        NSSWITCH_CONF, reaction.c_str());
    line.insert(findPlace(line, sources), std::string(INSERTED_SERVICE) + reaction);
    return true;
}

bool isEdited(const Database& database) {
    if (database.edited == Edited::always) return true;
    const ValueListPtr listed = Props().getValueList(PN::QUORAD_AUTOEDIT_NSS_XMAPS);
    return listContains(*listed, database.name, Case::exact) &&
           (database.edited == Edited::whenListed || zoneSuppliesExtraMaps());
}

void addService(Lines& lines, const Database& database) {
    bool isMissing = true;
    // Which of several lines counts depends on the version of the C library.
    for (std::string& line : lines)
        if (ProcessNSSLine(line, database.name)) isMissing = false;
    if (isMissing && database.missing == Missing::add)
        lines.push_back(VS("%s: %s files", database.name, NSS_SERVICE));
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
        Props().getProperty(PN::QUORAD_AUTOEDIT_NSS + ("." + name + ".reaction"), otherwise);
    if (reaction == otherwise) return reaction;
    const size_t open = reaction.find('['), close = reaction.find(']');
    if (close != npos && open < close && isReaction(reaction.substr(open + 1, close - open - 1)))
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
