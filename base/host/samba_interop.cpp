#include "base/host/samba_interop.h"

#include <sys/stat.h>
#include <sys/wait.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/libtdb.h"
#include "base/system/program_output.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("samba.interop");

constexpr int OLDEST_MAJOR_VERSION = 3;
constexpr uint32_t WORKSTATION_SECURE_CHANNEL = 2;
constexpr std::chrono::seconds NET_TIMEOUT{60};

// Indexed by `SambaJoinStatus`.
constexpr const char* STATUS_TEXTS[] = {
    "Samba interoperability is disabled in velmorix.conf",
    "Samba is not detected or not installed",
    "Samba is not joined to an AD domain",
    "Samba is joined to a different AD domain",
    "Samba is joined to our AD domain using a different MACHINE account",
    "Samba is joined to our AD domain and we share its MACHINE account",
};

void logInstallation(const SambaInfo& samba) {
    const std::pair<const char*, std::string> facts[] = {
        {"Samba Version", samba.version},
        {"Samba Realm", samba.realm},
        {"Samba Workgroup Name", samba.workgroup},
        {"Samba NetBIOS Name", samba.netbiosName},
        {"Machine Acct Database", samba.machineAccountDatabase()},
        {"Home Dir Template", samba.homeDirTemplate},
        {"Shell Template", samba.shellTemplate},
        {"Samba Is Joined?", samba.joined ? "True" : "False"},
    };
    for (const auto& [name, value] : facts) LOG(logger, DEBUG, "%s = %s", name, value.c_str());
}

}  // namespace

SambaInterop::SambaInterop(const std::string& adDomain, const std::string& host,
                           const std::string& basePath) {
    LOG(logger, DEBUG, "I:SambaInterop adDomain=%s host=%s basepath=%s", adDomain.c_str(),
        host.c_str(), basePath.c_str());
    if (!Props().getBool(PN::QUORAD_SAMBA_SYNC, true)) return;
    m_samba = SambaInfo::populate(basePath).value_or(SambaInfo());
    logInstallation(m_samba);
    if (m_samba.majorVersion < OLDEST_MAJOR_VERSION) {
        LOG(logger, INFO, "Skipping interoperability with old Samba version %s.",
            m_samba.version.c_str());
        m_joinStatus = SambaJoinStatus::notInstalled;
        return;
    }
    LOG(logger, INFO, "Attempting interoperability with Samba version %s.",
        m_samba.version.c_str());
    m_joinStatus = findJoinStatus(adDomain, host);
    LOG(logger, INFO, "Samba Join Status = %s", statusText());
}

SambaJoinStatus SambaInterop::findJoinStatus(const std::string& adDomain,
                                             const std::string& host) const {
    if (!m_samba.joined) return SambaJoinStatus::notJoined;
    if (!equalNoCase(m_samba.realm, adDomain)) return SambaJoinStatus::otherDomain;
    if (!equalNoCase(m_samba.netbiosName, host)) return SambaJoinStatus::otherAccount;
    return SambaJoinStatus::sharedAccount;
}

const char* SambaInterop::statusText() const {
    return STATUS_TEXTS[static_cast<int>(m_joinStatus)];
}

void SambaInterop::syncPassword(std::string_view password) const {
    if (m_joinStatus == SambaJoinStatus::sharedAccount)
        setPassword(password);
    else if (m_joinStatus == SambaJoinStatus::disabled)
        LOG(logger, DEBUG,
            "The quorad.samba.sync is set to false in velmorix.conf, skipped password "
            "synchronization with samba.");
}

void SambaInterop::setPassword(std::string_view password) const {
    LOG(logger, DEBUG, "SambaInterop::setPassword: Entry");
    if (Props().getBool(PN::SAMBA_INTEROP_USELIBTDB, true))
        storeWithLibTdb(password);
    else
        storeWithNet(password);
    LOG(logger, INFO, "SambaInterop::setPassword: Success");
}

void SambaInterop::storeWithLibTdb(std::string_view password) const {
    LOG(logger, DEBUG, "Changing Samba's machine password through libtdb");
    try {
        LibTdb(findLibTdb(m_samba))
            .setMachineInfo(m_samba.machineAccountDatabase(), m_samba.workgroup,
                            {Shredder(password), wallSeconds(), WORKSTATION_SECURE_CHANNEL});
    } catch (const IOException& e) {
        throw IOException(VS("SambaInterop::setPassword failed: %s", e.what()), e.rc());
    }
}

void SambaInterop::storeWithNet(std::string_view password) const {
    const std::vector<std::string> command = {m_samba.binDir + "/net", "changesecretpw", "-f",
                                              "-i"};
    LOG(logger, DEBUG, "Changing Samba's machine password with %s",
        joinStrings(command, " ").c_str());
    Shredder line(password);
    line.append("\n");
    int status = 0;
    try {
        status = runProgram(command[0], command, line, {.deadline = Deadline::after(NET_TIMEOUT)})
                     .status;
    } catch (const ZORVException& e) {
        throw IOException(VS("SambaInterop::setPassword: failed: %s", e.what()));
    }
    if (!WIFEXITED(status))
        throw SystemException("SambaInterop::setPassword: command terminated unexpectedly", 1);
    if (WEXITSTATUS(status) != 0)
        throw SystemException(
            VS("SambaInterop::setPassword: command failed with exit code %u", WEXITSTATUS(status)),
            1);
}

Shredder SambaInterop::getPassword() const {
    try {
        return LibTdb(findLibTdb(m_samba))
            .getMachineInfo(m_samba.machineAccountDatabase(), m_samba.workgroup)
            .password;
    } catch (const IOException& e) {
        throw IOException(VS("SambaInterop::getPassword  failed: %s", e.what()), e.rc());
    }
}

SambaInterop::SmbD SambaInterop::findSmbD(const std::string& baseDir) {
    const std::string directory =
        baseDir.empty() ? SambaInfo::populate().value_or(SambaInfo()).sbinDir : baseDir + "/sbin";
    const std::string path = directory + "/smbd";
    struct stat status {};
    if (lstat(path.c_str(), &status) != 0) {
        LOG(logger, DEBUG, "SambaInterop::findSmbD - not found %s", path.c_str());
        return SmbD::missing;
    }
    const bool isLink = S_ISLNK(status.st_mode);
    LOG(logger, DEBUG, "SambaInterop::findSmbD - found %s%s", isLink ? "symbolic link " : "",
        path.c_str());
    return isLink ? SmbD::link : SmbD::found;
}

}  // namespace zorv
