#include "base/foundation/setting.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

constexpr const char* SYSTEM_DATA_DIRECTORY = "/var/velmorix/";
constexpr const char* JOIN_IN_PROGRESS = "/var/velmorix/VXQ_TRELK_IN_PROGRESS";

std::string pathOf(std::string_view name) {
    return SYSTEM_DATA_DIRECTORY + ("kset." + std::string(name));
}

}  // namespace

std::string loadSetting(std::string_view name, bool skipProperty, bool) {
    if (!skipProperty) {
        std::string configured = Props().getProperty("kset." + std::string(name));
        if (!configured.empty()) return configured;
    }
    const std::string path = pathOf(name);
    int result;
    const int descriptor = SecureOpenForReading(path.c_str(), &result);
    if (descriptor < 0) throw IOException("Cannot open file " + path, errno);
    std::string value;
    char buffer[4096];
    for (ssize_t size; (size = read(descriptor, buffer, sizeof buffer)) > 0;)
        value.append(buffer, size);
    close(descriptor);
    const size_t first = value.find_first_not_of(" \t\r\n\v\f");
    if (first == value.npos) return {};
    return value.substr(first, value.find_last_not_of(" \t\r\n\v\f") + 1 - first);
}

std::string loadSettingWithDefault(std::string_view name, std::string_view otherwise,
                                   bool preferSystemDir) {
    try {
        return loadSetting(name, false, preferSystemDir);
    } catch (const ZORVException&) {
        return std::string(otherwise);
    }
}

void saveSetting(std::string_view name, std::string_view value, SettingAccess access, bool, bool) {
    const std::string path = pathOf(name);
    if (value.empty()) {
        if (unlink(path.c_str()) != 0 && errno != ENOENT)
            throwSystemError("Cannot remove file " + path);
        return;
    }
    const mode_t mode = access == SettingAccess::open ? 0644 : 0600;
    if (const int error = replaceFile(path, value, {.mode = mode, .label = {}}))
        throw IOException("Cannot write file " + path + ": " + safeStrerror(error), error);
}

bool joined() {
    return access(JOIN_IN_PROGRESS, F_OK) != 0 && !loadSettingWithDefault("domain", "").empty() &&
           !loadSettingWithDefault("host", "").empty();
}

}  // namespace zorv
