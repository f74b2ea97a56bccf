// The NSS module's values from the audit configuration. The configuration and its list files are
// read once, when the module is loaded; threads then share the result without a lock.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "client/session.h"
#include "nss/user_list.h"

struct AuditConfiguration {
    // Whether the configuration file exists. Without it no user is audited.
    bool exists = false;

    // The name of the process that loaded the module, whether "nss.program.ignore" lists it, and
    // whether it runs in a Docker container.
    std::string programName;
    bool isIgnoredProgram = false;
    bool isDockerContainer = false;

    // "auditlevel.logdest" and "log".
    std::string logDestination;
    CLogLevel logLevel = CLOG_LEVEL_INFO;
    // "log.timeout". Only OpenLog uses it; the log of a look-up is limited by LOOKUP_TIMEOUT.
    std::chrono::seconds logTimeout{};

    // The path of the audit daemon's socket (from "sxd.socket"), "skein2.message.signing",
    // "skein.connect.timeout" and "skein.timeout".
    std::string sxdSocket;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    std::chrono::seconds connectTimeout{};
    std::chrono::seconds commTimeout{};

    // The keys that decide a user's audit level and shell; nss/audit_decision.h gives their order.
    bool isCompatible = false;                     // "nss.audit.compat"
    UserList ignoredUsers;                         // "user.ignore"
    UserList ignoredUids;                          // "uid.ignore"
    UserList overrides;                            // "nss.user.override.userlist"
    std::vector<std::string> skippedUsers;         // "sxsh.user.skiplist"
    AuditLevel altZoneLevel = use_sysrights;       // "nss.alt.zone.auditlevel"
    AuditLevel conflictLevel = audit_if_possible;  // "nss.user.conflict.auditlevel"
    std::vector<std::string> noLoginShells;        // "nss.nologin.shell"
    std::string alwaysPermittedPath;               // "xr.apu.file.path"

    // The log records from reading the configuration. The first look-up logs them.
    Notes notes;
    mutable std::atomic<bool> areNotesLogged = false;
};

// Reads the audit configuration. A file that can't be read, or that users other than root could
// have changed, counts as empty, so that every key has its default.
std::unique_ptr<const AuditConfiguration> readAuditConfiguration();

// Returns the file name of this process's executable, without its directory.
std::string GetProcessName();
