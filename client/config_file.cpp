#include "client/config_file.h"

#include <fcntl.h>

#include <algorithm>

#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/secure_open.h"
#include "safe/text.h"

int readFile(const std::string& path, int relaxed, std::string& content) {
    int result;
    const Descriptor file(SecureOpen(path.c_str(), O_RDONLY, 0, relaxed, &result));
    if (file < 0) return result;
    return readAll(file, &content) == 0 ? SECURE_OPEN_OK : SECURE_OPEN_FAILED;
}

bool readJoinVariable(std::string_view name, std::optional<std::string>& value) {
    constexpr struct {
        std::string_view variable;
        const char* file;
    } SETTINGS[] = {{"JOINNAME", "/var/velmorix/kset.host"},
                    {"SITE", "/var/velmorix/kset.site"},
                    {"DOMAIN", "/var/velmorix/kset.domain"},
                    {"ZONE", "/var/velmorix/kset.zonename"}};
    value.reset();
    for (const auto& setting : SETTINGS) {
        if (name != setting.variable) continue;
        std::string content;
        const int result = readFile(setting.file, ALLOW_ANY, content);
        if (result == SECURE_OPEN_FAILED) return false;
        std::string_view lines = content;
        if (const auto line = trimmed(takeUntil(lines, '\n')); !line.empty()) value = line;
    }
    return true;
}

std::optional<std::string> zoneNameOf(std::string_view distinguishedName) {
    const size_t start = distinguishedName.find("CN=");
    if (start == std::string_view::npos) return std::nullopt;
    const std::string_view rest = distinguishedName.substr(start + 3);
    return std::string(rest.substr(0, rest.find(',')));
}

std::string_view takeUntil(std::string_view& rest, char separator) {
    const std::string_view taken = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(taken.size() + 1, rest.size()));
    return taken;
}

std::string_view withoutLeadingSpace(std::string_view text) {
    while (!text.empty() && IsSpaceChar(text.front())) text.remove_prefix(1);
    return text;
}

std::string_view trimmed(std::string_view text) {
    while (!text.empty() && IsSpaceChar(text.back())) text.remove_suffix(1);
    return withoutLeadingSpace(text);
}

int64_t TimePropertyFactor(char unit) {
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
}

bool isListSeparator(char c) { return c == ',' || IsSpaceChar(c); }

char ProcessEscape(char letter) {
    switch (letter) {
        case 'f':
            return '\f';
        case 'n':
            return '\n';
        case 'r':
            return '\r';
        case 't':
            return '\t';
        case 'v':
            return '\v';
        default:
            return letter;
    }
}
