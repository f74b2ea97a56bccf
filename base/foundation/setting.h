// Settings: small values that the agent learns when the host is joined or while it runs, each in a
// file of its own in the data directory.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Throws IOException or BadDataException when there is no such value.
std::string loadSetting(std::string_view name, bool skipProperty = false,
                        bool preferSystemDir = false);
std::string loadSettingWithDefault(std::string_view name, std::string_view otherwise,
                                   bool preferSystemDir = false);

enum class SettingAccess : int { secret = 0, open = 1 };

// Returns when the value is on the disk. Throws IOException when it could not be written, unless
// `retryOnFailure` keeps it for the next flush. An empty value removes the setting.
void saveSetting(std::string_view name, std::string_view value, SettingAccess access,
                 bool retryOnFailure = false, bool force = false);

// Whether this host is joined to a domain. Never throws.
bool joined();

}  // namespace zorv
