#include "base/system/osversion.h"

#include <gtest/gtest.h>
#include <string.h>

#include <filesystem>
#include <fstream>
#include <map>

namespace zorv {
namespace {

namespace fs = std::filesystem;

std::string describe(const OSRevision& found) {
    return found.name + "|" + found.version() + "|" + found.edition;
}

TEST(OSVersion, ComesFromTheReleaseFiles) {
    const struct {
        std::map<std::string, std::string> files;
        std::string found;
    } cases[] = {
        {{{"os-release", "PRETTY_NAME=\"Debian GNU/Linux 12 (bookworm)\"\nVERSION_ID=\"12\"\n"}},
         "Debian|12.0|standard"},
        {{{"os-release", "NAME=\"CentOS Linux\" VERSION_ID=\"7\"\n"}}, "unknown|unknown|unknown"},
        {{{"os-release", "NAME=\"Amazon Linux AMI\"\nVERSION_ID=\"2016.09\"\n"}},
         "Amazon Linux AMI|2016.09|standard"},
        {{{"os-release", "NAME=\"openSUSE Leap\"\nVERSION_ID=\"15.4\"\n"}},
         "openSUSE|15.4|standard"},
        {{{"os-release", "NAME=\"Container Linux by CoreOS\"\nVERSION_ID=1235.6.0\n"}},
         "Container Linux by CoreOS|1235.6.0|standard"},
        {{{"os-release", "PRETTY_NAME=\"Ubuntu 22.04\"\nVERSION_ID=\"22.04\"\n"},
          {"lsb-release", "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE=22.04\n"}},
         "Ubuntu|22.04|standard"},
        {{{"os-release", "NAME=\"Ubuntu\"\n"},
          {"lsb-release", "DISTRIB_ID=LinuxMint\nDISTRIB_RELEASE=17\n"}},
         "Linux Mint|17.0|standard"},
        {{{"os-release", "NAME=\"Ubuntu\"\n"}, {"lsb-release", ""}, {"debian_version", "12.1"}},
         "unknown|unknown|unknown"},
        {{{"os-release", "NAME=\"Red Hat Enterprise Linux\"\nVERSION_ID=\"9.2\"\n"},
          {"redhat-release", "Red Hat Enterprise Linux release 9.2 (Plow)\n"}},
         "Red Hat Enterprise Linux|9.2|unknown"},
        {{{"os-release", ""}, {"debian_version", "11.7\n"}}, "Debian|11.7|standard"},

        {{{"redhat-release", "Red Hat Enterprise Linux Server release 5.11 (Tikanga)\n"}},
         "Red Hat Enterprise Linux|5.11|server"},
        {{{"redhat-release", "Red Hat Enterprise Linux AS release 4 (Nahant Update 8)\n"}},
         "Red Hat Enterprise Linux|4.8|server"},
        {{{"redhat-release", "Red Hat Enterprise Linux Client release 6.2\n"},
          {"oracle-release", "Oracle Linux\n"}},
         "Oracle Linux|6.2|desktop"},
        {{{"redhat-release", "Fedora release 38 (Thirty Eight)\n"}}, "Fedora|38.0|standard"},
        {{{"redhat-release", "Mandriva Linux release 2010.1\n"}}, "Mandriva Linux|2010.1|desktop"},
        {{{"redhat-release", "XenServer release 7.0.0-125380c (xenenterprise)\n"}},
         "XenServer|7.0|standard"},
        {{{"redhat-release", "none\n"}, {"system-release", "Amazon Linux AMI release\n"}},
         "Amazon Linux AMI|unknown.unknown|unknown"},
        {{{"SuSE-release", "openSUSE 11.4 (x86_64)\nVERSION = 11.4\n"}}, "openSUSE|11.4|standard"},
        {{{"SuSE-release", "SUSE Linux Enterprise Server 11\nVERSION = 11\n"}},
         "SUSE Linux|11.0|server"},
        {{{"UnitedLinux-release", "VERSION = 1.0\n"}}, "SUSE Linux|8.0|standard"},
        {{{"lsb-release", "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE=6.10\n"}}, "Ubuntu|7.04|standard"},
        {{{"lsb-release", "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE=8.04\n"}}, "Ubuntu|8.04|standard"},
        {{{"lsb-release", "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE=12.11\n"}}, "Ubuntu|13.04|standard"},
        {{{"debian_version", "4.0\n"}}, "Debian|unknown.unknown|standard"},
        {{}, "unknown|unknown|unknown"},
    };
    for (const auto& c : cases) {
        for (const char* name :
             {"os-release", "lsb-release", "redhat-release", "oracle-release", "enterprise-release",
              "system-release", "SuSE-release", "UnitedLinux-release", "debian_version"})
            fs::remove(fs::path("/etc") / name);
        for (const auto& [name, text] : c.files) std::ofstream("/etc/" + name) << text;
        const std::string first = c.files.empty() ? "" : c.files.begin()->second;
        EXPECT_EQ(describe(OSVersion()), c.found) << first;
    }
}

TEST(OSVersion, ComesFromOtherKernels) {
    const struct {
        const char *family, *release, *version, *releaseFile, *found;
    } cases[] = {
        {"SunOS", "5.10", "Generic", "", "Solaris|10.0|standard"},
        {"SunOS", "5.11", "11.3", "", "Solaris|11.3|standard"},
        {"SunOS", "5.11", "snv_111b", "OpenSolaris 2009.06", "unknown|unknown|unknown"},
        {"AIX", "2", "7", "", "AIX|7.2|standard"},
        {"HP-UX", "B.11.31", "U", "", "HP-UX|11.31|standard"},
        {"Darwin", "22.1.0", "", "", "unknown|unknown|unknown"},
    };
    for (const auto& c : cases) {
        std::ofstream("/etc/release") << c.releaseFile;
        utsname kernel{};
        strcpy(kernel.sysname, c.family);
        strcpy(kernel.release, c.release);
        strcpy(kernel.version, c.version);
        EXPECT_EQ(describe(DetectOSRev(kernel)), c.found) << c.family << c.release;
    }
}

}  // namespace
}  // namespace zorv
