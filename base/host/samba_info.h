// What the product's script "samba_info.sh" tells about the Samba installation of this host.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zorv {

struct SambaInfo {
    // Runs the script for the Samba installation at `basePath`, or at `samba.base.path` when that
    // is empty. Returns nothing when the script can't be run.
    static std::optional<SambaInfo> populate(std::string basePath = {});

    // These parse the output of `smbstatus -V`, `smbd -b` and `testparm` into the members.
    void readVersion(std::string_view output);
    void readBuildInfo(std::string_view output);
    void readConfigInfo(std::string_view output);

    std::string version;
    int majorVersion = 0;
    int minorVersion = 0;
    int revision = 0;

    // How Samba was built.
    std::string binDir;
    std::string sbinDir;
    std::string libDir;
    std::string lockDir;
    std::string sharedLibraryExtension;
    std::string configFile;
    bool withAds = false;
    bool haveLdap = false;
    bool haveKrb5 = false;

    // How Samba is configured. `joined` means that the configuration is that of a domain's member.
    bool joined = false;
    std::string security;
    std::string serverRole;
    std::string privateDir;
    std::string realm;
    // The NetBIOS name of Samba's domain, in upper case.
    std::string workgroup;
    std::string netbiosName;
    std::string homeDirTemplate = "/home/%U";
    std::string shellTemplate;

    // The database that holds the password of Samba's machine account; empty when it isn't known.
    std::string machineAccountDatabase() const {
        return privateDir.empty() ? "" : privateDir + "/secrets.tdb";
    }
};

}  // namespace zorv
