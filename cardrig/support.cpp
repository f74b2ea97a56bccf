/*
 * Reads and switches the host's smart-card setup, which consists of the PAM files of the release
 * and what an external script sets up for the PKCS#11 module. A switch first checks the caller's
 * rights, then runs the script and edits the PAM files, in an order that depends on the direction.
 * The PAM edits are first made and checked in memory by PAMHelper objects and then written.
 * Reading the status combines the states of the PAM files with the presence of the product's
 * module link.
 */
#include "cardrig/support.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <set>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/system/osversion.h"
#include "base/system/spawn.h"
#include "cardrig/pam_tables.h"

namespace smartcard {
namespace {

using namespace zorv;
namespace fs = std::filesystem;

LogCategory logger("redhat.cardrig");

constexpr char OWN_MODULE_LINK[] = "/usr/lib64/pkcs11/libvelmorapkcs11.so";

// Returns the type of the file at `path`, without following a link. Logs and returns nothing when
// there is no file.
std::optional<fs::file_type> typeAt(const std::string& path) {
    std::error_code error;
    const fs::file_type type = fs::symlink_status(path, error).type();
    // Other lstat errors, such as a parent folder that may not be searched, also count as no file.
    if (!error) return type;
    LOG(logger, DEBUG, "lstat failed on %s", path.c_str());
    return std::nullopt;
}

bool hasOwnModuleLink() {
    const auto type = typeAt(OWN_MODULE_LINK);
    if (type && type != fs::file_type::symlink)
        LOG(logger, DEBUG, "%s is not a symlink", OWN_MODULE_LINK);
    // An empty optional is unequal to any type, so a missing link gives false.
    return type == fs::file_type::symlink;
}

void run(const std::vector<std::string>& command) {
    spawnfve(SpawnMode::wait, command.front(), command);
}

void runChangeStatusScript(bool enable, int osRelease) {
    run({"/opt/velmora/sbin/rhel_change_smartcard_status.sh", enable ? "enable" : "disable",
         verifyPKCS11Module(osRelease)});
}

bool mayChangeStatus(bool enable) {
    if (getuid() != 0) {
        fprintf(stderr, "%s operation requires root privilege\n", enable ? "Enable" : "Disable");
        return false;
    }
    // Only enabling needs a joined domain, so a host that has left its domain can still be
    // switched off.
    if (!enable || joined()) return true;
    puts("Velmora Smart Card support cannot be enabled because you have not joined a domain.");
    return false;
}

// Works in two passes: the first changes and checks the pending contents of the files, the second
// writes them. A file that doesn't reach the wanted status ends the first pass before anything is
// written.
bool changePamFiles(bool enable, int osRelease) {
    std::vector<PAMHelper> files = activePamSet(osRelease);
    const PamStatus wanted = enable ? PamStatus::enabled : PamStatus::disabled;
    for (PAMHelper& file : files) {
        if (file.changeStatus(enable) && file.doTempStatus() == wanted) continue;
        fprintf(stderr, "Cannot change %s; no PAM file was changed\n", file.path().c_str());
        return false;
    }
    return std::ranges::all_of(files, [&](PAMHelper& file) {
        dumpPamConf(file.path(), "Before");
        const bool isWritten = file.writeChanges(enable);
        dumpPamConf(file.path(), "After");
        return isWritten;
    });
}

}  // namespace

int osMajorRelease() { return static_cast<int>(stringToInt64(OSVersion().version())); }

std::string verifyPKCS11Module(int osRelease) {
    const std::string standard = osRelease > 7 ? "/usr/lib64/opensc-pkcs11.so"
                                               : "/opt/velmora/lib64/pkcs11/libcoolkeypk11.so";
    const std::string path = trim(Props().getProperty(PN::SMARTCARD_PKCS11_MODULE, standard));
    if (path == OWN_MODULE_LINK) return standard;
    // A link counts even when its target is gone, because typeAt() doesn't follow it. The default
    // is returned below without such a test, so callers can't rely on the module's existence.
    if (typeAt(path)) return path;
    LOG(logger, DEBUG, "Reset PKCS #11 module to our own Coolkey module.");
    return standard;
}

PamStatus doStatus(int osRelease) {
    LOG(logger, DEBUG, "In %s()", __func__);
    // One enabled and one disabled file give a set of two, which equals neither set below, so the
    // result stays inconsistent. The same holds when there are no files.
    std::set<PamStatus> seen;
    for (const PAMHelper& file : activePamSet(osRelease)) {
        const PamStatus status = file.doStatus();
        LOG(logger, DEBUG, "doStatus() on [%s]: %d", file.path().c_str(), static_cast<int>(status));
        seen.insert(status);
    }
    PamStatus result = PamStatus::inconsistent;
    if (seen == std::set{PamStatus::disabled}) result = PamStatus::disabled;
    if (seen == std::set{PamStatus::enabled} && hasOwnModuleLink()) result = PamStatus::enabled;
    LOG(logger, DEBUG, "%s() : Returning %d", __func__, static_cast<int>(result));
    return result;
}

bool changeStatusWrapper(bool enable, int osRelease) {
    if (!mayChangeStatus(enable)) return false;
    // The PAM files may name the card's module only while the script has it set up.
    if (enable) runChangeStatusScript(true, osRelease);
    // On release 6 the card daemon is set up through chkconfig and service, before the PAM files
    // start to depend on the card.
    if (enable && osRelease == 6) {
        run({"/sbin/chkconfig", "pcscd", "reset"});
        run({"/sbin/service", "pcscd", "start"});
    }
    if (!changePamFiles(enable, osRelease)) return false;
    // Reached only after the PAM files are written. If that fails, the script doesn't run, and
    // files that still name the module keep it.
    if (!enable) runChangeStatusScript(false, osRelease);
    return true;
}

}  // namespace smartcard
