// What the audit configuration says to the module. It is read when the module is loaded, with the
// lists that stand in files of their own; threads share it without a lock.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "client/session.h"
#include "nss/user_list.h"

struct AuditConfiguration {
    // False when there is no configuration file; nobody is audited then.
    bool exists = false;

    // The program that the module was loaded into.
    std::string programName;
    bool isIgnoredProgram = false;
    bool isDockerContainer = false;

    std::string logDestination;
    CLogLevel logLevel = CLOG_LEVEL_INFO;
    // Of logs outside look-ups, which have a time limit of their own.
    std::chrono::seconds logTimeout{};

    // How the audit daemon is reached.
    std::string sxdSocket;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    std::chrono::seconds connectTimeout{};
    std::chrono::seconds commTimeout{};

    // Who is audited how; nss/audit_decision.h tells what comes first.
    bool isCompatible = false;
    UserList ignoredUsers;
    UserList ignoredUids;
    UserList overrides;
    std::vector<std::string> skippedUsers;
    AuditLevel altZoneLevel = use_sysrights;
    AuditLevel conflictLevel = audit_if_possible;
    std::vector<std::string> noLoginShells;
    std::string alwaysPermittedPath;

    Notes notes;
    mutable std::atomic<bool> areNotesLogged = false;
};

// A file that others could have changed, or that can't be read, counts as an empty one: the
// defaults of all keys hold.
std::unique_ptr<const AuditConfiguration> readAuditConfiguration();

// The name of the program that this process runs, without its directory.
std::string GetProcessName();
