#include "base/foundation/setting.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/path.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "safe/clock.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

static LogCategory logger("util.settings");

namespace {

constexpr const char* SYSTEM_DATA_DIR = "/var/velmorix/";
constexpr const char* JOIN_IN_PROGRESS = "/var/velmorix/VXQ_TRELK_IN_PROGRESS";
// In seconds. No write takes this long, so an older temporary file was left by a killed process.
constexpr time_t TEMPORARY_FILE_LIFE = 600;

// The zone GUID of hosts with the automatic schema.
constexpr std::string_view AUTO_ZONE = "00112233445566778899aabbccddeeff";

constexpr size_t MAXIMUM_SIZE = 1024;
constexpr size_t MAXIMUM_LIST_SIZE = 16 << 20;
constexpr std::string_view LISTS[] = {"trusts", "cloud.connectors", "altupn"};

// A value that could not be written, and what the file held then.
struct PendingSetting {
    std::string name;
    std::string value;
    SettingAccess access;
    std::optional<std::string> before;
};

struct State {
    // Held by a writer from reading a setting's file until the file and the cache are updated.
    std::mutex exchange;
    std::vector<PendingSetting> pending;
    bool removedStaleFiles = false;
    bool emptiedThrowAwayDir = false;
    std::atomic<bool> ignoresUserLists = false;

    // Guards the members below. It is never held across a wait.
    std::mutex mutex;
    std::map<std::string, std::string, std::less<>> cache;
    std::string dataDir = SYSTEM_DATA_DIR;
    // Counts the changes of `cache` and `dataDir`, so that a value that was read before a change
    // doesn't enter the cache after it.
    uint64_t changes = 0;
};

State& state() {
    static State& instance = *new State;
    return instance;
}

void keep(std::string_view name, std::string_view value) {
    const std::lock_guard hold(state().mutex);
    state().cache.insert_or_assign(std::string(name), std::string(value));
    ++state().changes;
}

void forget(std::string_view name) {
    const std::lock_guard hold(state().mutex);
    state().cache.erase(std::string(name));
    ++state().changes;
}

bool isRoot() { return geteuid() == 0; }
bool isTrusted(uid_t owner) { return owner == 0 || owner == geteuid(); }

bool isDcSetting(std::string_view name) { return startsWith(name, "dc.", Case::ignored); }

// Whether this user can save the setting as a file.
bool maySave(std::string_view name) {
    return isRoot() || (isDcSetting(name) && !state().ignoresUserLists);
}

// Where this user keeps lists of domain controllers when the data directory is root's.
std::string userDir() { return VS("/tmp/velmorix-%u/", geteuid()); }

// Whether the directory belongs to this user or to root, and is not a link.
bool isOurs(const std::string& directory) {
    // With a slash at its end a link would be followed.
    const std::string path = directory.substr(0, directory.find_last_not_of('/') + 1);
    const Descriptor opened(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    return opened >= 0 && fstat(opened, &status) == 0 && isTrusted(status.st_uid);
}

std::string writingDir(std::string_view name) {
    std::string directory = getDataDir();
    return !isRoot() && maySave(name) && directory == SYSTEM_DATA_DIR ? userDir() : directory;
}

// The directories where a setting may be, in the order in which to look.
std::vector<std::string> readingDirs(std::string_view name, bool preferSystemDir) {
    const std::string directory = writingDir(name);
    if (!isDcSetting(name) || directory == SYSTEM_DATA_DIR) return {directory};
    if (directory == userDir() && !isOurs(directory)) return {SYSTEM_DATA_DIR};
    if (preferSystemDir) return {SYSTEM_DATA_DIR, directory};
    return {directory, SYSTEM_DATA_DIR};
}

std::string pathOf(std::string_view name, const std::string& directory) {
    // Names of settings may come from the network, as names of domains do.
    if (name.empty() || name.find_first_of(std::string_view("/\0", 2)) != name.npos)
        throw BadDataException("\"" + std::string(name) + "\" can't be the name of a setting");
    std::string path = directory;
    if (!path.ends_with('/')) path += '/';
    return path.append("kset.").append(name);
}

[[noreturn]] void failWith(int error, const std::string& message) {
    throw IOException(message + ": " + safeStrerror(error), error);
}

void checkSettingSize(const char* operation, std::string_view name, size_t size) {
    const bool isList =
        isDcSetting(name) || std::ranges::find(LISTS, lower(name)) != std::end(LISTS);
    const size_t maximum = isList ? MAXIMUM_LIST_SIZE : MAXIMUM_SIZE;
    if (size > maximum)
        throw IOException(VS("%s kset.%s: size(%zu) exceeds maximum (%zu)", operation,
                             std::string(name).c_str(), size, maximum));
}

void checkText(const std::string& path, std::string_view text) {
    const auto isForbidden = [](unsigned char c) { return (c < ' ' && c != '\n') || c == 127; };
    if (std::ranges::any_of(text, isForbidden))
        throw BadDataException(VS("Control character is disallowed in %s file.", path.c_str()));
}

std::string readSettingFile(std::string_view name, const std::string& directory) {
    const std::string path = pathOf(name, directory);
    int refused;
    errno = 0;
    const Descriptor file(
        SecureOpen(path.c_str(), O_RDONLY, 0, ALLOW_ANY_OWNER | ALLOW_HARD_LINKS, &refused));
    if (file < 0 && errno) failWith(errno, "Cannot open file " + path);
    struct stat status;
    if (file >= 0 && fstat(file, &status) != 0) failWith(errno, "Cannot stat file to " + path);
    if (file >= 0 && !isTrusted(status.st_uid)) refused = SECURE_OPEN_NOT_ROOT_OWNED;
    if (refused) throw IOException(fileSecurityMessage(path, refused), refused);

    checkSettingSize("Read", name, status.st_size);
    std::string text;
    if (const int error = readAll(file, &text, MAXIMUM_LIST_SIZE))
        failWith(error, "Cannot read file " + path);
    checkText(path, text);
    return trim(text);
}

std::string readSetting(std::string_view name, bool preferSystemDir) {
    const std::vector<std::string> directories = readingDirs(name, preferSystemDir);
    if (directories.size() > 1) {
        try {
            return readSettingFile(name, directories.front());
        } catch (const ZORVException&) {
        }
    }
    return readSettingFile(name, directories.back());
}

// The status of the file that `readSetting` would read; nothing when there is no file.
std::optional<struct stat> statusOf(std::string_view name) {
    for (const std::string& directory : readingDirs(name, false)) {
        struct stat status;
        if (stat(pathOf(name, directory).c_str(), &status) == 0) return status;
    }
    return std::nullopt;
}

std::optional<std::string> currentValue(std::string_view name, const std::string& directory) {
    try {
        return readSettingFile(name, directory);
    } catch (const ZORVException&) {
        return std::nullopt;
    }
}

// A data directory below "precreate/" is temporary: each process empties it before its first use.
void emptyThrowAwayDir(const std::string& directory) {
    const std::string parent = isRoot() ? "/var/velmora/tmp/precreate/" : "/tmp/precreate/";
    if (!startsWith(trim(directory), parent, Case::ignored)) return;
    if (std::exchange(state().emptiedThrowAwayDir, true)) return;
    if (!Path::exists(parent)) Path::createDirectories(parent, isRoot() ? 0755 : 01777);
    Path::remove(directory, true);
}

// With the exchange lock held.
void makeDir(const std::string& directory) {
    LOG(logger, DEBUG, "data dir %s", directory.c_str());
    emptyThrowAwayDir(directory);
    if (!Path::exists(directory)) {
        LOG(logger, DEBUG, "create %s data dir %s", isRoot() ? "root" : "user", directory.c_str());
        try {
            Path::createDirectories(directory, directory == userDir() ? 0700 : 0755);
        } catch (const IOException&) {
            // Another process may have been first.
            if (!Path::exists(directory)) throw;
        }
    }
    if (directory != SYSTEM_DATA_DIR && !isOurs(directory))
        throw IOException(directory + " belongs to another user", EPERM);
}

void writeSettingFile(std::string_view name, const std::string& value, SettingAccess access,
                      const std::string& directory) {
    const std::string path = pathOf(name, directory);
    makeDir(directory);
    if (value.empty()) {
        if (const int error = removeFile(path)) failWith(error, "Cannot remove file " + path);
        return;
    }
    LOG(logger, DEBUG, "begin: write %s", path.c_str());
    const mode_t mode = access == SettingAccess::open ? 0644 : 0600;
    FileReplacement file;
    if (const int error = file.open(path, {.mode = mode}, SETTING_TEMPORARY_MARK))
        failWith(error, "Cannot open file " + path + std::string(SETTING_TEMPORARY_MARK));
    if (const int error = file.write(value))
        failWith(error, "Cannot write file " + file.temporaryPath());
    if (const int error = file.commit()) failWith(error, "Cannot rename file to " + path);
    LOG(logger, DEBUG, "done: finish writing %s successfully", path.c_str());
}

void removeStaleTempFiles(const std::string& directory) {
    std::error_code error;
    std::filesystem::directory_iterator entry(directory, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string path = entry->path();
        struct stat status;
        if (containsNoCase(path, SETTING_TEMPORARY_MARK) && lstat(path.c_str(), &status) == 0 &&
            S_ISREG(status.st_mode) && wallSeconds() - status.st_mtime > TEMPORARY_FILE_LIFE)
            unlink(path.c_str());
    }
}

// With the exchange lock held.
size_t flushPending() {
    State& settings = state();
    const std::string directory = getDataDir();
    if (!std::exchange(settings.removedStaleFiles, true)) removeStaleTempFiles(directory);
    if (directory != SYSTEM_DATA_DIR) return settings.pending.size();

    auto next = settings.pending.begin();
    try {
        for (; next != settings.pending.end(); ++next) {
            if (currentValue(next->name, directory) == next->before)
                writeSettingFile(next->name, next->value, next->access, directory);
            else
                // Another process has saved a later value.
                forget(next->name);
        }
    } catch (const ZORVException&) {
    }
    settings.pending.erase(settings.pending.begin(), next);
    return settings.pending.size();
}

}  // namespace

std::string loadSetting(std::string_view name, bool skipProperty, bool preferSystemDir) {
    if (!skipProperty) {
        std::string configured = Props().getProperty(PN::KSET_ + std::string(name));
        if (!configured.empty()) return configured;
        if (Props().getBool(PN::KSET_FILES_DISABLED, defaults::KSET_FILES_DISABLED))
            throw IOException(
                VS("No property found for %s and file I/O disabled in properties file",
                   std::string(name).c_str()));
    }
    State& settings = state();
    uint64_t changes;
    {
        const std::lock_guard hold(settings.mutex);
        if (const auto known = settings.cache.find(name); known != settings.cache.end())
            return known->second;
        changes = settings.changes;
    }
    std::string value = readSetting(name, preferSystemDir);
    const std::lock_guard hold(settings.mutex);
    if (changes == settings.changes) settings.cache.emplace(name, value);
    return value;
}

std::string loadSettingWithDefault(std::string_view name, std::string_view otherwise,
                                   bool preferSystemDir) {
    try {
        return loadSetting(name, false, preferSystemDir);
    } catch (const ZORVException&) {
        return std::string(otherwise);
    }
}

std::string loadSettingFileOnly(std::string_view name) { return readSetting(name, false); }

void saveSetting(std::string_view name, std::string_view value, SettingAccess access,
                 bool retryOnFailure, bool force) {
    State& settings = state();
    if (Props().getBool(PN::KSET_FILES_DISABLED, defaults::KSET_FILES_DISABLED)) {
        Props().setProperty(PN::KSET_ + std::string(name), value);
        return keep(name, value);
    }
    const std::string directory = writingDir(name);
    const std::string text = trim(value);
    checkText(pathOf(name, directory), text);
    checkSettingSize("Write", name, text.size());
    if (!maySave(name)) {
        LOG(logger, DEBUG, "reject writting %s/kset.%s as normal user", directory.c_str(),
            std::string(name).c_str());
        return keep(name, value);
    }

    const std::lock_guard hold(settings.exchange);
    const std::optional<std::string> before = currentValue(name, directory);
    std::optional<PendingSetting> deferred;
    if (force || text.empty() || before != text) {
        try {
            writeSettingFile(name, text, access, directory);
        } catch (const IOException&) {
            if (!retryOnFailure || directory != SYSTEM_DATA_DIR) throw;
            deferred = {std::string(name), text, access, before};
        }
    }
    keep(name, value);
    std::erase_if(settings.pending,
                  [&](const PendingSetting& other) { return other.name == name; });
    if (deferred)
        settings.pending.push_back(*deferred);
    else
        flushPending();
}

void ignoreUserLists() { state().ignoresUserLists = true; }

size_t flushPendingSettings() {
    const std::lock_guard hold(state().exchange);
    return flushPending();
}

void clearSettingCache() {
    const std::lock_guard hold(state().exchange);
    // The writes that wait for a retry are dropped with the cached values.
    state().pending.clear();
    const std::lock_guard holdCache(state().mutex);
    state().cache.clear();
    ++state().changes;
}

bool settingExists(std::string_view name) { return statusOf(name).has_value(); }

time_t settingModTime(std::string_view name) {
    const auto status = statusOf(name);
    return status ? status->st_mtime : 0;
}

bool joined() {
    if (access(JOIN_IN_PROGRESS, F_OK) == 0) return false;
    return !loadSettingWithDefault("domain", {}).empty() &&
           !loadSettingWithDefault("host", {}).empty();
}

void checkJoinSettings() {
    const std::string zoneName = loadSettingWithDefault("zonename", {});
    const std::string schema = loadSettingWithDefault("schema", {});
    const std::string zone = loadSettingWithDefault("zone", {});
    const auto require = [](bool fine, const char* message) {
        if (!fine) throw IOException(message, 1);
    };
    require(!loadSettingWithDefault("host", {}).empty(), "Cannot find key sets of host.");
    require(!schema.empty(), "Cannot find key sets of zone schema.");
    if (schema == "NULL") return;
    if (schema == "NULL_AUTO")
        return require(zone == AUTO_ZONE, "Incorrect key sets of zone guid for auto zone.");
    require(!zoneName.empty() && !zone.empty(), "Cannot find key sets of zone name or zone guid.");
}

std::string getDataDir() {
    const std::lock_guard hold(state().mutex);
    return state().dataDir;
}

void chgDataDir(std::string_view directory) {
    const auto change = [&] {
        const std::lock_guard holdExchange(state().exchange);
        const std::lock_guard hold(state().mutex);
        if (!state().cache.empty()) return false;
        state().dataDir = directory;
        ++state().changes;
        return true;
    };
    if (!change()) {
        LOG(logger, WARN,
            "Settings Map already been created, cannot change root of data directory.");
        throw AlreadyException("change data dir");
    }
    LOG(logger, INFO, "Change Root of Data directory to %s.", std::string(directory).c_str());
}

void createDataDir() {
    const std::lock_guard hold(state().exchange);
    makeDir(getDataDir());
}

void removeDataDir() { Path::remove(getDataDir(), true); }

}  // namespace zorv
