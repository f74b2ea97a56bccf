/*
 * Collects facts about the host and runs the tests of the operating system. `hostDiagnostics` only
 * fills `settings()` and the diagnostics, while `runOsGroup` runs the scripts and then the two
 * checks written here. The disk check adds up the needs of directories by device, so that those on
 * one file system have to share its free space.
 */
#include "preflint/os_group.h"

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <map>
#include <string>

#include "base/foundation/text.h"
#include "base/system/host_names.h"
#include "base/system/osversion.h"
#include "preflint/diagnostics.h"
#include "preflint/scripts.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

struct Requirement {
    const char* directory;
    int64_t megabytes;
};

// What -c asks for, else the defaults.
std::array<Requirement, 3> spaceRequirements() {
    // The order is that of the -c argument. "130:99:1" replaces all three numbers, while
    // "0:200:abc" replaces only the second and gives 50, 200 and 10. A text without exactly three
    // parts leaves all the defaults.
    std::array<Requirement, 3> requirements{{{"/var", 50}, {"/opt", 100}, {"/tmp", 10}}};
    const std::vector<std::string> asked = splitChar(settings().checkSpace, ':');
    if (asked.size() != requirements.size()) return requirements;
    for (size_t i = 0; i < asked.size(); ++i)
        if (const int64_t number = stringToInt64(asked[i]); number >= 1)
            requirements[i].megabytes = std::min<int64_t>(number, INT_MAX);
    return requirements;
}

// What is free on a file system, less what its directories need.
struct Device {
    // Goes below zero when the directories need more than there is. The amount below zero is what
    // the user is told to add.
    int64_t megabytesLeft;
    std::string directories{};
};

// False with errno when the directory can't be examined.
bool addDirectory(std::map<dev_t, Device>& devices, const Requirement& requirement) {
    struct stat status;
    if (stat(requirement.directory, &status) != 0) return false;
    auto device = devices.find(status.st_dev);
    // The free space is read only for the first directory on a device. Reading it again for the
    // next one would count the same space twice.
    if (device == devices.end()) {
        struct statvfs space;
        if (statvfs(requirement.directory, &space) != 0) return false;
        // The product is in bytes and the shift, which binds less tightly than the multiplication,
        // makes it megabytes, rounded down. For example, 4096 * 30720 >> 20 is 120. The 64-bit
        // factor keeps large disks from overflowing, and `f_bavail` leaves out blocks reserved for
        // root.
        const uint64_t free = uint64_t{space.f_frsize} * space.f_bavail >> 20;
        device = devices.emplace(status.st_dev, Device{static_cast<int64_t>(free)}).first;
    }
    device->second.megabytesLeft -= requirement.megabytes;
    device->second.directories.append(requirement.directory).append(" ");
    return true;
}

}  // namespace

void hostDiagnostics() {
    PrecheckSettings& run = settings();
    run.hostName = shortLocalHostName();
    const OSRevision system = OSVersion();
    run.osName = system.name;
    run.osVersion = system.version();

    diagLine("Host Diagnostics\n");
    {
        // The inner block ends this indentation before the next one begins.
        const Indentation deeper;
        utsname kernel;
        if (uname(&kernel) == 0)
            diagLine("uname: %s %s %s %s %s\n", kernel.sysname, kernel.nodename, kernel.release,
                     kernel.version, kernel.machine);
        else
            diagLine("uname: failed\n");
    }
    const Indentation deeper(6);
    diagLine("OS: %s\n", run.osName.c_str());
    diagLine("Version: %s\n", run.osVersion.c_str());
    diagLine("Number of CPUs: %ld\n", sysconf(_SC_NPROCESSORS_ONLN));
}

void runOsGroup() {
    for (const char* script : {"linuxcheck.sh", "sambacheck.sh", "nscdcheck.sh"})
        runCheckScript(script);
    checkDiskSpace();
    checkHostName();
}

void checkDiskSpace() {
    Test test("SPACECHK", "Check if there is enough disk space in /var /opt /tmp");
    std::map<dev_t, Device> devices;
    for (const Requirement& requirement : spaceRequirements()) {
        if (addDirectory(devices, requirement)) continue;
        // Saved at once, because the calls on `test` may change errno. The loop goes on, so the
        // other directories are still checked.
        const int reason = errno;
        test.fail();
        test.comment("Cannot access %s: %d.\n", requirement.directory, reason);
    }
    // The map is sorted by device number, so messages come in that order and not in that of the
    // directories.
    for (const auto& [number, device] : devices) {
        // Exactly enough is enough: 100 MB free for 100 MB needed leaves 0 and passes.
        if (device.megabytesLeft >= 0) continue;
        test.fail();
        test.comment("Additional %lld MB required for directory %s.\n",
                     static_cast<long long>(-device.megabytesLeft), device.directories.c_str());
    }
}

void checkHostName() {
    Test test("HOSTNAME", "Verify hostname setting");
    // The short name must equal "localhost", but "localdomain" may stand anywhere in the full
    // name. Both comparisons are case-sensitive and so count on names in lower case.
    if (shortLocalHostName() == "localhost" ||
        fullLocalHostName().find("localdomain") != std::string::npos)
        test.warn({"Computer name should not be localhost or",
                   "localhost.localdomain. You may edit /etc/hosts or your",
                   "DNS server to set your hostname correctly or you must",
                   "use the --name option when running trelk."});
}

}  // namespace preflint
