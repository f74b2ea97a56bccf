// Settings: small values that the agent learns when the host is joined or while it runs. Each is
// stored in a file "kset.NAME" in the data directory. A process caches what it has read, and so
// doesn't see later changes by other processes.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

namespace zorv {

// Part of the name of the temporary file through which a setting is written.
inline constexpr std::string_view SETTING_TEMPORARY_MARK = ".KSET.TEMP";

// The value of a setting. The configuration key "kset." + `name` takes precedence over the file,
// unless `skipProperty` is set. Throws IOException when the setting is missing or unreadable, and
// BadDataException when its name or its file is malformed.
//
// A list of domain controllers ("dc." + domain) may exist twice, since users other than root save
// their own copy. `preferSystemDir` makes root's copy the first choice.
std::string loadSetting(std::string_view name, bool skipProperty = false,
                        bool preferSystemDir = false);
// Like `loadSetting`, but returns `otherwise` instead of throwing.
std::string loadSettingWithDefault(std::string_view name, std::string_view otherwise,
                                   bool preferSystemDir = false);
// Reads the setting's file, bypassing both the configuration and the cache. Throws as `loadSetting`
// does.
std::string loadSettingFileOnly(std::string_view name);

// Who may read a setting's file: only its owner (mode 0600), or everybody (0644).
enum class SettingAccess : int { secret = 0, open = 1 };

// Saves a setting, and returns when the value is on the disk. An empty value removes the setting. A
// file that holds the value already is not written again, unless `force` is set.
//
// Throws BadDataException for a malformed name or a value with control characters, and IOException
// when the value is too long or the write fails. With `retryOnFailure` a failed write is kept for
// `flushPendingSettings` instead.
//
// Users other than root can save only lists of domain controllers; any other value that they save
// lasts only as long as their process.
void saveSetting(std::string_view name, std::string_view value, SettingAccess access,
                 bool retryOnFailure = false, bool force = false);
// Retries the writes that failed with `retryOnFailure`. Returns the number of settings that are
// still not written.
size_t flushPendingSettings();
// Forgets all cached values and all writes that wait for a retry.
void clearSettingCache();

// Whether the setting has a file.
bool settingExists(std::string_view name);
// The modification time of the setting's file; 0 when there is no such file.
time_t settingModTime(std::string_view name);

// Whether this host is joined to a domain. Never throws.
bool joined();
// Checks the settings that a join leaves behind. Throws IOException, which names the first one that
// is missing or wrong.
void checkJoinSettings();

// Makes this process use root's lists of domain controllers only, and keep those that it learns in
// memory. A set-user-id program calls this when it starts, since its caller can write the user's
// copy.
void ignoreUserLists();

// The directory of the settings, with a slash at its end.
std::string getDataDir();
// Changes the data directory. Throws AlreadyException once a setting has been read or saved.
void chgDataDir(std::string_view directory);
// Creates the data directory unless it exists. Throws IOException when it can't be created, or when
// a directory chosen with `chgDataDir` belongs to another user.
void createDataDir();
// Removes the data directory with all its content.
void removeDataDir();

}  // namespace zorv
