#include "client/config_file.h"

#include <fcntl.h>
#include <unistd.h>

#include "safe/read_file.h"
#include "safe/secure_open.h"
#include "safe/text.h"

namespace {

std::string firstLine(std::string_view text) {
    text = text.substr(0, text.find('\n'));
    while (!text.empty() && IsSpaceChar(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsSpaceChar(text.back())) text.remove_suffix(1);
    return std::string(text);
}

}  // namespace

int readFile(const std::string& path, int relaxed, std::string& content) {
    int result;
    const int file = SecureOpen(path.c_str(), O_RDONLY, 0, relaxed, &result);
    if (file < 0) return result;
    if (readAll(file, &content) != 0) result = SECURE_OPEN_FAILED;
    close(file);
    return result;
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
        if (std::string line = firstLine(content); !line.empty()) value = std::move(line);
    }
    return true;
}

std::optional<std::string> zoneNameOf(std::string_view distinguishedName) {
    const size_t start = distinguishedName.find("CN=");
    if (start == std::string_view::npos) return std::nullopt;
    const std::string_view rest = distinguishedName.substr(start + 3);
    return std::string(rest.substr(0, rest.find(',')));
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
