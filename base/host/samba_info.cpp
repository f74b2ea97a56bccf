#include "base/host/samba_info.h"

#include <cstdio>
#include <span>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/host_names.h"
#include "base/system/program_output.h"

namespace zorv {

namespace {

LogCategory logger("samba.libtdbso");

constexpr char INFO_SCRIPT[] = "/opt/velmora/bin/samba_info.sh";
constexpr std::chrono::seconds SCRIPT_TIMEOUT{60};
constexpr size_t MAX_NETBIOS_NAME = 15;

// A line that holds the label sets either a text, to what follows the label, or a flag.
struct Label {
    std::string_view label;
    std::string SambaInfo::*text = nullptr;
    bool SambaInfo::*flag = nullptr;
};

// The first label that a line holds counts, so "SBINDIR:" precedes "BINDIR:".
constexpr Label BUILD_LABELS[] = {
    {"SBINDIR:", &SambaInfo::sbinDir},
    {"BINDIR:", &SambaInfo::binDir},
    {"LIBDIR:", &SambaInfo::libDir},
    {"SHLIBEXT:", &SambaInfo::sharedLibraryExtension},
    {"CONFIGFILE:", &SambaInfo::configFile},
    {"LOCKDIR:", &SambaInfo::lockDir},
    {"PRIVATE_DIR:", &SambaInfo::privateDir},
    {"HAVE_KRB5", nullptr, &SambaInfo::haveKrb5},
    {"HAVE_LDAP", nullptr, &SambaInfo::haveLdap},
    {"WITH_ADS", nullptr, &SambaInfo::withAds},
};
constexpr Label CONFIG_LABELS[] = {
    {"netbios name =", &SambaInfo::netbiosName},
    {"workgroup =", &SambaInfo::workgroup},
    {"realm =", &SambaInfo::realm},
    {"private dir =", &SambaInfo::privateDir},
    {"security =", &SambaInfo::security},
    {"server role =", &SambaInfo::serverRole},
    {"template homedir =", &SambaInfo::homeDirTemplate},
    {"template shell =", &SambaInfo::shellTemplate},
};

void readLine(SambaInfo& info, const std::string& line, std::span<const Label> labels) {
    for (const Label& label : labels) {
        const size_t at = line.find(label.label);
        if (at == line.npos) continue;
        // One blank separates label and value.
        const size_t value = std::min(at + label.label.size() + 1, line.size());
        if (label.text)
            info.*label.text = line.substr(value);
        else
            info.*label.flag = true;
        return;
    }
}

std::optional<std::string> runInfoScript(const std::string& basePath, const char* option) {
    try {
        return runProgram(INFO_SCRIPT, {INFO_SCRIPT, basePath, option}, {},
                          {.deadline = Deadline::after(SCRIPT_TIMEOUT),
                           .environment = std::vector<std::string>()})
            .output;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "%s %s failed: %s", INFO_SCRIPT, option, e.what());
        return std::nullopt;
    }
}

}  // namespace

std::optional<SambaInfo> SambaInfo::populate(std::string basePath) {
    if (basePath.empty()) basePath = Props().getProperty(PN::SAMBA_BASE_PATH, "/opt/velmora/samba");
    const std::optional<std::string> build = runInfoScript(basePath, "-b");
    if (!build) {
        LOG(logger, DEBUG, "Failed to populate information for samba installed on %s",
            basePath.c_str());
        return std::nullopt;
    }
    SambaInfo info;
    info.readBuildInfo(*build);
    if (const auto version = runInfoScript(basePath, "-v"))
        info.readVersion(*version);
    else
        LOG(logger, INFO, "Unable to get Samba Version Information. Samba not installed?");
    if (const auto configuration = runInfoScript(basePath, "-c"))
        info.readConfigInfo(*configuration);
    else
        LOG(logger, INFO, "Unable to get Samba Configuration Information. Samba not installed?");
    return info;
}

void SambaInfo::readVersion(std::string_view output) {
    version = "Samba smbstatus: -V not supported (probably a Samba 2.xx version)";
    for (const std::string& line : tokenize(upper(output), "\r\n")) {
        LOG(logger, TRACE, "Samba smbstatus output: %s", line.c_str());
        const size_t word = line.find("VERSION");
        if (word == line.npos) continue;
        const size_t digit = line.find_first_of("0123456789", word);
        if (digit == line.npos) break;
        version = line.substr(digit);
        if (sscanf(version.c_str(), "%9d.%9d.%9d", &majorVersion, &minorVersion, &revision) != 3)
            LOG(logger, INFO,
                "Unable to get Samba Version Information "
                "correctly({majorVersion}.{minorVersion}.{revision}).");
        break;
    }
    LOG(logger, DEBUG, "execSambaVersion: Returns %s", version.c_str());
}

void SambaInfo::readBuildInfo(std::string_view output) {
    for (const std::string& line : tokenize(output, "\r\n")) {
        LOG(logger, TRACE, "smbd -b output: %s", line.c_str());
        readLine(*this, line, BUILD_LABELS);
    }
}

void SambaInfo::readConfigInfo(std::string_view output) {
    for (const std::string& line : tokenize(output, "\r\n")) {
        LOG(logger, TRACE, "testparm output: %s", line.c_str());
        readLine(*this, line, CONFIG_LABELS);
    }
    workgroup = upper(workgroup);
    joined = security == "ADS" || (security == "AUTO" && serverRole == "member server");
    if (netbiosName.empty() && output.find(CONFIG_LABELS[0].label) != output.npos) {
        netbiosName = preWin2kHostName();
        LOG(logger, DEBUG, "NETBIOS Name is not defined in smb.conf,use hostname(%s) instead. ",
            netbiosName.c_str());
    }
    if (netbiosName.size() > MAX_NETBIOS_NAME) {
        netbiosName.resize(MAX_NETBIOS_NAME);
        LOG(logger, DEBUG, "NETBIOS name is longer than %zu chars.Trim down the name to '%s'",
            MAX_NETBIOS_NAME, netbiosName.c_str());
    }
}

}  // namespace zorv
