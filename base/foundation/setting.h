// Settings: small values that the agent learns when the host is joined or while it runs, each in a
// file of its own in the data directory. A process keeps what it has read.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

namespace zorv {

// In the names of files that are being written.
inline constexpr std::string_view SETTING_TEMPORARY_MARK = ".KSET.TEMP";

// The configuration's "kset." + name when that is set, else the file. Throws IOException or
// BadDataException when there is no such value.
//
// The lists of domain controllers ("dc." + domain) may be in two places, since other users than
// root keep their own. `preferSystemDir` says that root's comes first.
std::string loadSetting(std::string_view name, bool skipProperty = false,
                        bool preferSystemDir = false);
std::string loadSettingWithDefault(std::string_view name, std::string_view otherwise,
                                   bool preferSystemDir = false);
// What the file holds now. Doesn't keep it.
std::string loadSettingFileOnly(std::string_view name);

enum class SettingAccess : int { secret = 0, open = 1 };

// Returns when the value is on the disk. Throws IOException when it could not be written, unless
// `retryOnFailure` keeps it for the next flush, and BadDataException for what no file may hold.
// An empty value removes the setting. The file is left alone when it holds the value already and
// `force` is false.
//
// Other users than root can save their lists of domain controllers; everything else holds for their
// process only.
void saveSetting(std::string_view name, std::string_view value, SettingAccess access,
                 bool retryOnFailure = false, bool force = false);
// Writes what could not be written before. Returns the number of settings that still wait.
size_t flushPendingSettings();
void clearSettingCache();

bool settingExists(std::string_view name);
// 0 when there is no such file.
time_t settingModTime(std::string_view name);

// Whether this host is joined to a domain. Never throws.
bool joined();
// Throws IOException with the first setting that a join should have left and has not.
void checkJoinSettings();

// The directory of the settings, with a slash at its end.
std::string getDataDir();
// Only before the first setting is read or written; throws AlreadyException later.
void chgDataDir(std::string_view directory);
// Makes the directory unless it is there. Throws IOException when it is another user's.
void createDataDir();
// With all that is in it.
void removeDataDir();

}  // namespace zorv
