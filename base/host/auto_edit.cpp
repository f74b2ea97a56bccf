#include "base/host/auto_edit.h"

#include <unistd.h>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/config_scripts.h"
#include "base/host/file_modifier.h"
#include "base/host/ldap_config.h"
#include "base/host/nss_config.h"
#include "base/host/pam_config.h"
#include "base/host/pam_layout.h"
#include "base/kerberos/krb5_conf.h"
#include "base/kerberos/profile.h"

namespace zorv {

namespace {

LogCategory logger("util.configfiles");

using Arguments = std::vector<std::string>;

constexpr char NSS_SCRIPT[] = "autoedit_default_nss";
constexpr char NSCD_SCRIPT[] = "autoedit_default_nscd";
constexpr char PAM_SCRIPT[] = "autoedit_default_pam";
constexpr char PAM_RESTORE_SCRIPT[] = "restore_default_pam";

// The databases whose reactions the NSS script is told.
constexpr const char* SCRIPT_DATABASES[] = {
    "netgroup",  "protocols", "rpc",        "hosts",    "ethers",   "aliases", "services",
    "prof_attr", "auth_attr", "bootparams", "netmasks", "printers", "project", "networks"};

bool editsInProcess() { return Props().getBool(PN::AUTOEDIT_VIA_BINARY, false); }
bool editsNss() { return Props().getBool(PN::QUORAD_AUTOEDIT_NSS, true); }
bool editsPam() { return Props().getBool(PN::QUORAD_AUTOEDIT_PAM, true); }
// Unless the key is set, nscd.conf is not edited, but an earlier edit is undone.
bool editsNscd() { return Props().getBool(PN::QUORAD_AUTOEDIT_NSCD, false); }
bool restoresNscd() { return Props().getBool(PN::QUORAD_AUTOEDIT_NSCD, true); }

bool hasNscdConf() {
    if (access(NSCD_CONF, F_OK) == 0) return true;
    LOG(logger, DEBUG, "%s does not exist, skip autoedit for it.", NSCD_CONF);
    return false;
}

void restartNscd() {
    if (ReConfigSystemServices("restart", SpawnMode::start) < 0)
        LOG(logger, WARN, "unable to exec nscd restart script.");
}

void restartNscdIfRunning() {
    const pid_t nscd = findProcessId("nscd");
    if (nscd < 1) {
        LOG(logger, DEBUG, "nscd is not running");
        return;
    }
    LOG(logger, DEBUG, "nscd is running (pid %d), restart nscd", nscd);
    const int result = ReConfigSystemServices("restart", SpawnMode::start);
    LOG(logger, DEBUG, "Restart nscd returns %d", result);
}

Arguments nssScriptArguments() {
    Arguments arguments = {"--lib_name", NSS_SERVICE};
    if (zoneSuppliesExtraMaps())
        arguments.insert(arguments.end(),
                         {"--nss_xmaps", Props().getProperty(PN::QUORAD_AUTOEDIT_NSS_XMAPS)});
    for (const char* database : SCRIPT_DATABASES)
        if (const std::string reaction = GetNSSReaction(database); !reaction.empty())
            arguments.insert(arguments.end(), {VS("--%s_reaction", database), reaction});
    arguments.insert(arguments.end(), {"--cfg_file", NSSWITCH_CONF});
    return arguments;
}

std::string ignoredPamServices() {
    return Props().getProperty(PN::PAM_CONFIG_PROGRAM_IGNORE, DEFAULT_IGNORED_SERVICES);
}

Arguments pamScriptArguments() {
    return {"--vxq_pam_lib",
            PAM_MODULE_PATH,
            "--auth_libs_excluded",
            Props().getProperty(PN::PAM_CONFIG_PRECEDING_AUTHLIBS, DEFAULT_PRECEDING_AUTHLIBS),
            "--pam_d_ignored",
            ignoredPamServices(),
            "--pam_d_extra",
            Props().getProperty(PN::PAM_CONFIG_PROGRAM_CHECK, DEFAULT_CHECKED_SERVICES)};
}

int restoreKrb5Conf() {
    if (!Props().getBool(PN::QUORAD_KRB5_AUTOEDIT, defaults::QUORAD_KRB5_AUTOEDIT)) return 0;
    const std::string path = krb5ConfPath(), backup = path + std::string(BACKUP_SUFFIX);
    try {
        // The backup lacks what others have added to the file since the join.
        if (isBackupFile(backup) && krb5ConfExists())
            replaceSystemFile(path + ".1", readFile(path), path);
    } catch (const SystemException& e) {
        LOG(logger, ERROR, "Not restoring %s, since its present version can't be kept: %s",
            path.c_str(), e.what());
        return -1;
    }
    return restoreBackupFile(backup);
}

int restoreNscdByScript() {
    if (!restoresNscd() || !hasNscdConf()) return 0;
    const int result = RunAutoEditScript(NSCD_SCRIPT, {"--cfg_file", NSCD_CONF, "--do_revert"});
    if (result == 0) restartNscdIfRunning();
    return result;
}

int restoreNscdFromBackup() {
    if (!restoresNscd() || !hasNscdConf()) return 0;
    FileModifier nscd(NSCD_CONF);
    if (!nscd.hasBackup()) return 0;
    LOG(logger, DEBUG, "restore nscd config with backup file %s", nscd.getBackupName().c_str());
    if (nscd.restoreConfig() != 0) return 1;
    restartNscdIfRunning();
    return 0;
}

}  // namespace

void applyConfig() {
    if (editsInProcess()) {
        LOG(logger, DEBUG, "use old autoedit binary code, calling original applyConfig()");
        return applyConfig2();
    }
    int result = 0;
    if (editsNss()) result |= RunAutoEditScript(NSS_SCRIPT, nssScriptArguments());
    if (editsNscd() && hasNscdConf())
        result |= RunAutoEditScript(NSCD_SCRIPT, {"--cfg_file", NSCD_CONF});
    restartNscd();
    if (editsPam()) result |= RunAutoEditScript(PAM_SCRIPT, pamScriptArguments());
    result |= applySlapdConf();
    if (result != 0) throw SystemException("met error when run AutoEdit Perl scripts");
}

void applyConfig2() {
    if (editsNss()) FileModifier(NSSWITCH_CONF).modify(DoNSSConfig);
    if (editsNscd() && hasNscdConf()) FileModifier(NSCD_CONF).modify(DoNSCDConfig);
    restartNscd();
    if (editsPam()) editPamFiles();
}

int restoreConfig() {
    if (editsInProcess()) {
        LOG(logger, DEBUG, "use old autoedit binary code, calling original restoreConfig()");
        return restoreConfig2();
    }
    int result = 0;
    if (editsPam())
        result |= RunAutoEditScript(PAM_RESTORE_SCRIPT, {"--vxq_pam_lib", PAM_MODULE_PATH,
                                                         "--pam_d_ignored", ignoredPamServices()});
    if (editsNss())
        result |= RunAutoEditScript(NSS_SCRIPT, {"--do_revert", "--cfg_file", NSSWITCH_CONF});
    result |= restoreKrb5Conf();
    return result | restoreNscdByScript();
}

int restoreConfig2() {
    const int results[] = {
        editsPam() ? restorePamFiles() : 0,
        editsNss() ? FileModifier(NSSWITCH_CONF).restoreConfig(restoreNSSFile) : 0,
        restoreKrb5Conf(),
        restoreNscdFromBackup(),
    };
    int lastFailure = 0;
    for (const int result : results)
        if (result != 0) lastFailure = result;
    return lastFailure;
}

ConfigUpdater::ConfigUpdater() { m_files["slapd.conf"].update = applySlapdConf; }

ConfigUpdater& ConfigUpdater::instance() {
    static auto& updater = *new ConfigUpdater;
    return updater;
}

int ConfigUpdater::updateConfig(const std::string& name) {
    if (name.empty()) {
        LOG(logger, DEBUG, "empty config file name requested.");
        return -1;
    }
    LOG(logger, DEBUG, "updateConfig %s", name.c_str());
    if (!Props().getBool(PN::QUORAD_AUTOEDIT, true)) {
        LOG(logger, DEBUG, "Auto Edit is turned off, skip updating %s.", name.c_str());
        return 0;
    }
    const auto found = m_files.find(name);
    if (found == m_files.end()) {
        LOG(logger, DEBUG, "invalid config file requested: %s", name.c_str());
        return -1;
    }
    ConfigUpdateState& state = found->second;
    Gate::Pass pass = state.gate.tryEnter();
    if (!pass) {
        LOG(logger, DEBUG, "config file %s is being updated, waiting.", name.c_str());
        pass = state.gate.enter(Deadline::never());
        if (state.updated) {
            LOG(logger, DEBUG, "config file %s is already updated, done.", name.c_str());
            return 0;
        }
    }
    LOG(logger, DEBUG, "updating config file %s.", name.c_str());
    state.updated = false;
    const int result = state.update();
    state.updated = result == 0;
    return result;
}

}  // namespace zorv
