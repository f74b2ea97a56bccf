// The agent's place in the name-service switch, and the caches of nscd that would hide its answers.
#pragma once

#include <string>
#include <string_view>

#include "base/host/config_lines.h"

namespace zorv {

inline constexpr char NSSWITCH_CONF[] = "/etc/nsswitch.conf";
inline constexpr char NSCD_CONF[] = "/etc/nscd.conf";
// The agent's service in nsswitch.conf.
inline constexpr char NSS_SERVICE[] = "velmorix";

// The lines of nsswitch.conf with the agent's service first for users and groups, and for the
// databases of `quorad.autoedit.nss.xmaps`.
Lines DoNSSConfig(Lines lines);
// Returns the lines of nsswitch.conf with the lines of `database` (such as "initgroups") commented
// out in the form that `restoreNSSFile` undoes.
Lines commentOutNSSLines(const Lines& lines, std::string_view database);
// The lines of nsswitch.conf without the agent's service, and with those lines back that an edit
// had commented out.
Lines restoreNSSFile(Lines lines);

// The lines of nscd.conf with the caches of users and groups turned off.
Lines DoNSCDConfig(Lines lines);

// What follows the agent's service on the line of a database such as "netgroup": a text like
// "[NOTFOUND=return] " with its blank, or nothing. A malformed configured text is logged and gives
// nothing.
std::string GetNSSReaction(std::string_view database);

// Whether the joined zone's schema has data for other databases than users and groups.
bool zoneSuppliesExtraMaps();

// Whether nsswitch.conf names the audit product's service for users. The file is read again only
// when it has changed, or with `force`.
bool IsSXConfigured(bool force);
// The same for one line of that file.
bool IsSXConfiguredInConfigLine(std::string_view line);

}  // namespace zorv
