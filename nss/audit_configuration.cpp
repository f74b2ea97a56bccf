#include "nss/audit_configuration.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "client/client_context.h"
#include "client/properties2.h"

namespace {

constexpr const char* UNIT = "client_props";

constexpr std::string_view IGNORED_PROGRAMS =
    "useradd, userdel, adduser, usermod, mkuser, rmuser, chuser, rsyslogd, syslogd, syslog-ng, "
    "polkitd, abrtd, dbus-daemon, systemd-tmpfiles, systemd-journald, crond";

void noteFailure(Notes& notes, CLogLevel level, const char* what, int error) {
    constexpr struct {
        int error;
        const char* text;
    } REASONS[] = {
        {-ECANCELED,
         "Error in parsing %s because of security reason.\nPlease make sure config file must be:\n"
         "1. Owned by root.\n2. Not world writable.\n3. Not a symlink.\n4. Hardlink count must be "
         "1.\n"},
        {-ENOENT, "Error in parsing %s because file does not exist."},
        {-EPERM, "Error in parsing %s because of permission denied."},
    };
    for (const auto& reason : REASONS)
        if (error == reason.error) return notes.add(level, UNIT, __func__, reason.text, what);
    if (error == -EIO) notes.add(level, UNIT, __func__, "Error in parsing %s.", what);
    notes.add(level, UNIT, __func__,
              "Error in parsing %s. Parameter value may not be expected. (error=%d)", what, error);
}

// Reads the keys of one store.
class Reader final {
public:
    Reader(const CProperties2& store, Notes& notes) : m_store(store), m_notes(notes) {}

    std::string text(std::string_view key, std::string_view otherwise) const {
        return std::string(m_store.getPropertyWithDefault(key, otherwise));
    }

    std::vector<std::string> list(const char* key, std::string_view otherwise) {
        int error;
        std::vector<std::string> items = m_store.getValueList(key, otherwise, error);
        // A list file that only the default names need not exist.
        const bool isExpected = error == -ENOENT && !m_store.getProperty(key);
        if (error)
            noteFailure(m_notes, isExpected ? CLOG_LEVEL_DEBUG : CLOG_LEVEL_INFO, key, error);
        return items;
    }

    UserList users(const char* key, const char* otherwise) {
        const AuditLevel standard = overrideLevel();
        UserList users{key, otherwise, {}};
        for (const std::string& entry : list(key, otherwise)) {
            if (entry == "not_set")
                m_notes.add(CLOG_LEVEL_DEBUG, UNIT, __func__,
                            "WARNING: bad record read from %s list: %s\n", key, entry.c_str());
            users.entries.push_back(parseUserProperty(entry, standard, m_notes));
        }
        return users;
    }

    AuditLevel level(std::string_view key, std::string_view otherwise) const {
        return VSXStringToAuditLevel(text(key, otherwise)).value_or(use_sysrights);
    }

private:
    // Returns the level of list entries that don't name one.
    AuditLevel overrideLevel() const {
        constexpr std::string_view KEY = "nss.user.override.auditlevel";
        return level(text(KEY, "not_set") == "not_set" ? "user.ignore.audit.level" : KEY,
                     "not_set");
    }

    const CProperties2& m_store;
    Notes& m_notes;
};

// Returns the socket path for a value of "sxd.socket": a full path, or a name below /var/velmorta.
std::string GetSxdSocket(std::string_view name) {
    return name.starts_with('/') ? std::string(name) : "/var/velmorta/" + std::string(name);
}

void readUsers(AuditConfiguration& configuration, Reader& read) {
    configuration.ignoredUsers = read.users("user.ignore", "file:/etc/velmorix/user.ignore");
    configuration.ignoredUids = read.users("uid.ignore", "file:/etc/velmorix/uid.ignore");
    constexpr const char* OVERRIDES = "nss.user.override.userlist";
    configuration.overrides = read.text(OVERRIDES, "not_set") == "not_set"
                                  ? configuration.ignoredUsers
                                  : read.users(OVERRIDES, "not_set");
    configuration.skippedUsers = read.list("sxsh.user.skiplist", "");
}

}  // namespace

std::string GetProcessName() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    if (length <= 0) return GetProgramName();
    std::string_view name(path, length);
    name.remove_prefix(name.rfind('/') + 1);
    // What the kernel adds when the program was replaced since it started.
    constexpr std::string_view DELETED = " (deleted)";
    if (name.ends_with(DELETED)) name.remove_suffix(DELETED.size());
    return std::string(name);
}

std::unique_ptr<const AuditConfiguration> readAuditConfiguration() {
    auto configuration = std::make_unique<AuditConfiguration>();
    CProperties2 store;
    const int error = store.loadFromFile(AUDIT_CONFIGURATION);
    Reader read(store, configuration->notes);

    configuration->exists = error != -ENOENT;
    configuration->logDestination =
        read.text("auditlevel.logdest", "file /var/log/velmorta_client.log");
    configuration->logLevel = CLogLevelFromName(read.text("log", "INFO"));
    configuration->logTimeout = std::chrono::seconds(store.getInt("log.timeout", 300));
    configuration->notes.setLevel(configuration->logLevel);
    if (error && configuration->exists)
        noteFailure(configuration->notes, CLOG_LEVEL_ERROR, AUDIT_CONFIGURATION, error);

    configuration->programName = GetProgramName();
    configuration->isDockerContainer = IsDockerContainer();
    configuration->sxdSocket = GetSxdSocket(read.text("sxd.socket", "audit"));
    configuration->signSetting =
        SignStringToSignSetting(read.text("skein2.message.signing", "disabled"));
    configuration->connectTimeout = std::chrono::seconds(store.getInt("skein.connect.timeout", 5));
    configuration->commTimeout = std::chrono::seconds(store.getInt("skein.timeout", 300));

    configuration->isCompatible = store.getBool("nss.audit.compat", false);
    configuration->altZoneLevel = read.level("nss.alt.zone.auditlevel", "use_sysrights");
    const AuditLevel conflictLevel =
        read.level("nss.user.conflict.auditlevel", "audit_if_possible");
    configuration->conflictLevel =
        conflictLevel == use_sysrights ? audit_if_possible : conflictLevel;
    configuration->alwaysPermittedPath =
        read.text("xr.apu.file.path", "/etc/velmorix/share/apu.lst");
    configuration->noLoginShells =
        read.list("nss.nologin.shell", "/sbin/nologin /bin/false /sbin/shutdown");
    const auto ignoredPrograms = read.list("nss.program.ignore", IGNORED_PROGRAMS);
    configuration->isIgnoredProgram =
        std::ranges::find(ignoredPrograms, GetProcessName()) != ignoredPrograms.end();
    if (configuration->exists) readUsers(*configuration, read);
    return configuration;
}
