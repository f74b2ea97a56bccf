// Editing nsswitch.conf, so that lookups ask the agent, and nscd.conf, so that nscd doesn't cache
// the agent's answers.
#pragma once

#include <string>
#include <string_view>

#include "base/host/config_lines.h"

namespace zorv {

inline constexpr char NSSWITCH_CONF[] = "/etc/nsswitch.conf";
inline constexpr char NSCD_CONF[] = "/etc/nscd.conf";
// The agent's service in nsswitch.conf.
inline constexpr char NSS_SERVICE[] = "velmorix";

// Returns the lines of nsswitch.conf with the agent's service as the first source for passwd,
// group, shadow and initgroups, and for the databases in `quorad.autoedit.nss.xmaps`.
Lines DoNSSConfig(Lines lines);
// Returns the lines of nsswitch.conf with the lines of `database` (such as "initgroups") commented
// out in the form that `restoreNSSFile` undoes.
Lines commentOutNSSLines(const Lines& lines, std::string_view database);
// Returns the lines of nsswitch.conf without the agent's service. Lines that an edit has commented
// out become active again.
Lines restoreNSSFile(Lines lines);

// Returns the lines of nscd.conf with the passwd and group caches turned off.
Lines DoNSCDConfig(Lines lines);

// Returns the status action that follows the agent's service on a database's line, such as
// "[NOTFOUND=return] " with its trailing blank. It comes from
// `quorad.autoedit.nss.DATABASE.reaction`. The result is empty when the database has no action, or
// when the configured text is malformed, which is logged.
std::string GetNSSReaction(std::string_view database);

// Whether the joined zone's schema has data for other databases than users and groups.
bool zoneSuppliesExtraMaps();

// Whether the passwd line of nsswitch.conf names the audit product's service "velmorta". The file
// is read again only when it has changed, or with `force`.
bool IsSXConfigured(bool force);
// Whether `line` is a passwd line of nsswitch.conf that names the audit product's service.
bool IsSXConfiguredInConfigLine(std::string_view line);

}  // namespace zorv
