/*
 * Converts rights records between structs and text of the form "key=value|key=value". Readers
 * split the text into a map of views and look up the keys they know, so order doesn't matter and
 * unknown keys are ignored. Writers append entries in a fixed order and leave out empty values, so
 * a reader's default has to stand for what was omitted. An entry whose value holds the separator
 * is preceded by its length, which the splitter uses in place of a search. Malformed counts and
 * time boxes throw, while malformed numbers don't.
 */
#include <algorithm>
#include <cstdlib>
#include <map>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/file_time.h"
#include "base/foundation/hex.h"
#include "base/foundation/text.h"
#include "base/rights/app_data.h"
#include "base/rights/principal_type.h"
#include "base/rights/time_box.h"

namespace zorv::sam {
namespace {

constexpr char SEPARATOR = '|';
// Begins an entry that holds the separator: "@5 b=x|y".
constexpr char COUNT_MARK = '@';

// Takes "@N " off the text and returns N.
size_t takeCount(std::string_view& text) {
    const size_t blank = text.find(' ');
    if (blank == text.npos) throwBadAppData();
    const auto count = parseNumber<size_t>(text.substr(1, blank - 1));
    text.remove_prefix(blank + 1);
    // The entry has to end at a separator or at the end of the text. The size is compared first,
    // so that text[*count] is read only within the text. For "7 app=x|y", 7 characters are left
    // and the count fits exactly.
    if (!count || *count > text.size() || (*count < text.size() && text[*count] != SEPARATOR))
        throwBadAppData();
    return *count;
}

std::vector<std::string_view> splitAppData(std::string_view text) {
    std::vector<std::string_view> entries;
    while (!text.empty()) {
        // takeCount also shortens the text, so the entry is cut from the text only after this
        // statement. Without a separator, find returns npos and min makes the entry reach to the
        // end.
        const size_t size = text.front() == COUNT_MARK
                                ? takeCount(text)
                                : std::min(text.find(SEPARATOR), text.size());
        entries.push_back(text.substr(0, size));
        // Drops the separator along with the entry; the last entry has none, hence the limit. A
        // separator at the very end adds no empty entry.
        text.remove_prefix(std::min(size + 1, text.size()));
    }
    return entries;
}

using AppData = std::map<std::string_view, std::string_view>;

// The keys and values are views into the text, which must outlive the map. An entry without "=" is
// dropped, a later duplicate replaces an earlier one, and only the first "=" splits, so "add=A=1"
// has the value "A=1".
AppData parseAppData(std::string_view text) {
    AppData values;
    for (const std::string_view entry : splitAppData(text))
        if (const size_t equals = entry.find('='); equals != entry.npos)
            values[entry.substr(0, equals)] = entry.substr(equals + 1);
    return values;
}

// The default applies only to a missing key: "ptype=" gives an empty string and not the default.
std::string appDataValue(const AppData& values, std::string_view key,
                         std::string_view otherwise = {}) {
    const auto found = values.find(key);
    return std::string(found == values.end() ? otherwise : found->second);
}

int64_t appDataNumber(const AppData& values, std::string_view key) {
    // strtoll never fails here: a missing or non-numeric value gives 0, trailing text is ignored,
    // and a number out of range becomes the nearest limit.
    return strtoll(appDataValue(values, key).c_str(), nullptr, 10);
}

// Writes nothing for an empty value. The count covers key, "=" and value, so "app" with "x|y" has
// 3 + 1 + 3 = 7. A value that begins with "@" needs no count, as the key stands before it.
void appendAppDataEntry(std::string& text, std::string_view key, std::string_view value) {
    if (value.empty()) return;
    if (!text.empty()) text += SEPARATOR;
    if (value.find(SEPARATOR) != value.npos)
        text += COUNT_MARK + std::to_string(key.size() + 1 + value.size()) + ' ';
    text.append(key).append("=").append(value);
}

void appendUnlessZero(std::string& text, std::string_view key, int64_t number) {
    // Leaving out 0 loses nothing, because appDataNumber reads a missing key as 0.
    if (number != 0) appendAppDataEntry(text, key, std::to_string(number));
}

// 0 means no limit and must bypass the conversion: file times count from 1601, so it would become
// a date long before 1970.
int64_t limitFromFileTime(int64_t fileTime) {
    return fileTime == 0 ? 0 : fileTimeToUnixTime(fileTime);
}

int64_t limitToFileTime(int64_t seconds) { return seconds == 0 ? 0 : unixTimeToFileTime(seconds); }

}  // namespace

void throwBadAppData() { throw BadDataException("bad app data", 0); }

StoreTimes readStoreTimes(std::string_view data) {
    const AppData values = parseAppData(data);
    return {.assignments = appDataNumber(values, "asgtime"),
            .roles = appDataNumber(values, "roletime"),
            .rights = appDataNumber(values, "righttime")};
}

// Unlike the numbers of other records, these are written even when they are 0.
std::string writeStoreTimes(const StoreTimes& times) {
    std::string text;
    appendAppDataEntry(text, "asgtime", std::to_string(times.assignments));
    appendAppDataEntry(text, "roletime", std::to_string(times.roles));
    appendAppDataEntry(text, "righttime", std::to_string(times.rights));
    return text;
}

RoleRecord readRole(std::string_view data) {
    const AppData values = parseAppData(data);
    const std::string timeBox = appDataValue(values, "timebox", bytesToHex(allHours()));
    // Counts digits, two for each byte, before they are decoded. An absent time box has been
    // replaced by all hours and passes.
    if (timeBox.size() != 2 * TIME_BOX_SIZE) throwBadAppData();
    return {.timeBox = hexToBytes(timeBox),
            .sysRights = static_cast<uint32_t>(appDataNumber(values, "sysrights")),
            .allowLocalUser = equalNoCase(appDataValue(values, "allowlocaluser"), "true"),
            .visible = !equalNoCase(appDataValue(values, "visible"), "false"),
            .customAttr = appDataValue(values, "customAttr")};
}

std::string writeRole(const RoleRecord& role) {
    // An empty time box is permitted and leaves its entry out, which readRole takes as all hours.
    if (!role.timeBox.empty() && role.timeBox.size() != TIME_BOX_SIZE) throwBadAppData();
    std::string text;
    appendAppDataEntry(text, "timebox", bytesToHex(role.timeBox));
    appendAppDataEntry(text, "customAttr", role.customAttr);
    appendUnlessZero(text, "sysrights", role.sysRights);
    appendAppDataEntry(text, "allowlocaluser", boolToString(role.allowLocalUser));
    appendAppDataEntry(text, "visible", boolToString(role.visible));
    return text;
}

std::string readPamRight(std::string_view data) { return appDataValue(parseAppData(data), "app"); }

std::string writePamRight(std::string_view application) {
    std::string text;
    appendAppDataEntry(text, "app", application);
    return text;
}

CommandRecord readCommandRight(std::string_view data) {
    const AppData values = parseAppData(data);
    // User and group are separate entries in the text but one field in the record: "root" and
    // "adm" become "root:adm".
    const std::string group = appDataValue(values, "xrdorunasgroup");
    return {.command = appDataValue(values, "cmd"),
            .form = static_cast<int>(appDataNumber(values, "form")),
            .runAs = appDataValue(values, "xrdorunas") + (group.empty() ? "" : ":" + group),
            .priority = static_cast<int>(appDataNumber(values, "pri")),
            .umask = static_cast<uint32_t>(appDataNumber(values, "umask")),
            .flags = static_cast<int>(appDataNumber(values, "flags")),
            .keepEnv = appDataValue(values, "keep"),
            .deleteEnv = appDataValue(values, "del"),
            .addEnv = appDataValue(values, "add"),
            .path = appDataValue(values, "path"),
            .shellRunAs = appDataValue(values, "xrshrunas"),
            .seRole = appDataValue(values, "serole"),
            .seType = appDataValue(values, "setype"),
            .digest = appDataValue(values, "digest")};
}

std::string writeCommandRight(const CommandRecord& command) {
    std::vector<std::string> runAs = splitChar(command.runAs, ':');
    // Splits only when there are exactly two parts. Otherwise the whole text goes into xrdorunas,
    // so "a:b:c" survives a round trip.
    if (runAs.size() != 2) runAs = {command.runAs, ""};

    std::string text;
    appendAppDataEntry(text, "cmd", command.command);
    appendUnlessZero(text, "form", command.form);
    appendAppDataEntry(text, "xrdorunas", runAs[0]);
    appendAppDataEntry(text, "xrdorunasgroup", runAs[1]);
    appendAppDataEntry(text, "xrshrunas", command.shellRunAs);
    appendUnlessZero(text, "pri", command.priority);
    appendAppDataEntry(text, "keep", command.keepEnv);
    appendAppDataEntry(text, "del", command.deleteEnv);
    appendAppDataEntry(text, "path", command.path);
    appendAppDataEntry(text, "add", command.addEnv);
    appendUnlessZero(text, "flags", command.flags);
    appendUnlessZero(text, "umask", command.umask);
    appendAppDataEntry(text, "serole", command.seRole);
    appendAppDataEntry(text, "setype", command.seType);
    appendAppDataEntry(text, "digest", command.digest);
    return text;
}

// A missing type means a group, and the type is put in lower case, so "U" and "u" compare equal
// afterwards.
AssignmentRecord readAssignment(std::string_view data) {
    const AppData values = parseAppData(data);
    return {.start = limitFromFileTime(appDataNumber(values, "start")),
            .end = limitFromFileTime(appDataNumber(values, "end")),
            .principalType = lower(appDataValue(values, "ptype", PrincipalType::GROUP)),
            .customAttr = appDataValue(values, "customAttr")};
}

// An empty principal type is left out and therefore reads back as the group type.
std::string writeAssignment(const AssignmentRecord& assignment) {
    std::string text;
    appendAppDataEntry(text, "ptype", assignment.principalType);
    appendAppDataEntry(text, "customAttr", assignment.customAttr);
    appendUnlessZero(text, "start", limitToFileTime(assignment.start));
    appendUnlessZero(text, "end", limitToFileTime(assignment.end));
    return text;
}

ComputerRoleRecord readComputerRole(std::string_view data) {
    const AppData values = parseAppData(data);
    return {.group = appDataValue(values, "group"),
            .customAttr = appDataValue(values, "customAttr")};
}

std::string writeComputerRole(const ComputerRoleRecord& role) {
    std::string text;
    appendAppDataEntry(text, "group", role.group);
    appendAppDataEntry(text, "customAttr", role.customAttr);
    return text;
}

}  // namespace zorv::sam
