/*
 * Works out the name, version and edition of the operating system from uname and, on Linux and
 * Solaris, from release files under /etc. DetectOSRev picks the family; on Linux it tries
 * /etc/os-release through DetectOSRevLinux2 and then the older files in a fixed order. A Linux
 * detector returns nothing to pass the question on, and an OSRevision named unknown to end the
 * search without an answer. Most detectors pick a distribution by a marker in the text and then
 * let readVersion try a list of regular expressions for the numbers. Failures are logged at debug
 * level and reach the caller as the name unknown.
 */
#include "base/system/osversion.h"

#include <regex.h>

#include <cstdlib>
#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

LogCategory logger("util.osversion");

constexpr const char* OS_RELEASE = "/etc/os-release";
constexpr const char* LSB_RELEASE = "/etc/lsb-release";

// The whole match and its groups; nothing when there is none. A "." also matches a line end.
std::vector<std::string> MatchRegex(const std::string& text, const char* pattern) {
    regex_t compiled;
    if (const int error = regcomp(&compiled, pattern, REG_EXTENDED)) {
        char why[256];
        regerror(error, &compiled, why, sizeof why);
        LOG(logger, DEBUG, "MatchRegex: Error compiling pattern: %s", why);
        return {};
    }
    regmatch_t groups[10];
    std::vector<std::string> matches;
    if (regexec(&compiled, text.c_str(), std::size(groups), groups, 0) == 0) {
        // Slots without a group hold -1 and are skipped. Applied to VERSION_ID="7.9", the first of
        // QUOTED_ID gives three entries: the whole match, 7 and 9.
        for (const regmatch_t& group : groups)
            if (group.rm_so >= 0)
                matches.push_back(text.substr(group.rm_so, group.rm_eo - group.rm_so));
    }
    regfree(&compiled);
    return matches;
}

// Tried in order. The first group is the major version, the others are the minor one.
using Patterns = std::span<const char* const>;

#define BLANK "[ \t\r\n\f]+"
#define NUMBER "([0-9]+)"

// The closing quote keeps the second pattern from taking the 7 out of "7.9", and a version in
// three parts matches neither.
constexpr const char* QUOTED_ID[] = {"VERSION_ID=\"" NUMBER "\\." NUMBER "\"",
                                     "VERSION_ID=\"" NUMBER "\""};
constexpr const char* QUOTED_ID_WITH_WORD[] = {"VERSION_ID=\"" NUMBER "\\.([A-Za-z0-9_]+)\"",
                                               "VERSION_ID=\"" NUMBER "\""};
// The longest form must come first. Nothing closes these patterns, so the last one would match
// VERSION_ID=1235.6.0 too and lose the 6.0.
constexpr const char* PLAIN_ID[] = {"VERSION_ID=" NUMBER "\\." NUMBER "\\." NUMBER,
                                    "VERSION_ID=" NUMBER "\\." NUMBER, ("VERSION_ID=" NUMBER)};
constexpr const char* LSB_ID[] = {"DISTRIB_RELEASE=" NUMBER "\\." NUMBER,
                                  "DISTRIB_RELEASE=" NUMBER};
constexpr const char* LSB_LONG_ID[] = {"DISTRIB_RELEASE=" NUMBER "\\." NUMBER "\\." NUMBER,
                                       "DISTRIB_RELEASE=" NUMBER "\\." NUMBER,
                                       ("DISTRIB_RELEASE=" NUMBER)};
constexpr const char* RELEASE[] = {"release" BLANK NUMBER "\\." NUMBER, "release" BLANK NUMBER};
constexpr const char* MAJOR_RELEASE[] = {"release" BLANK NUMBER};
constexpr const char* XEN_RELEASE[] = {"release" BLANK NUMBER "\\." NUMBER ".+xenenterprise",
                                       "release" BLANK NUMBER ".+xenenterprise"};
// In capitals because suseRelease converts the text before matching; blanks are required on both
// sides of the equals sign.
constexpr const char* SUSE_VERSION[] = {"VERSION" BLANK "=" BLANK NUMBER "\\." NUMBER,
                                        "VERSION" BLANK "=" BLANK NUMBER};
constexpr const char* TWO_NUMBERS[] = {NUMBER "\\." NUMBER};

// A text that tells a distribution, and where its version stands.
struct Distribution {
    // The marker is looked for in the text, and the name is what gets reported. Several markers
    // can share a name, as SLED and SLES do.
    const char* marker;
    const char* name;
    Patterns patterns;
};

// distributionIn takes the first marker that occurs, so a longer one must stand before one it
// contains: Amazon Linux AMI before Amazon Linux.
constexpr Distribution IN_OS_RELEASE[] = {
    {"Amazon Linux AMI", "Amazon Linux AMI", QUOTED_ID},
    {"Amazon Linux", "Amazon Linux", QUOTED_ID},
    {"CentOS", "CentOS", QUOTED_ID},
    {"Debian", "Debian", QUOTED_ID},
    {"Fedora", "Fedora", QUOTED_ID},
    {"Linux Mint LMDE", "Linux Mint LMDE", QUOTED_ID},
    {"openSUSE", "openSUSE", QUOTED_ID_WITH_WORD},
    {"Oracle Linux", "Oracle Linux", QUOTED_ID},
    {"Red Hat Enterprise Linux", "Red Hat Enterprise Linux", QUOTED_ID},
    {"Scientific Linux", "Scientific Linux", QUOTED_ID},
    {"SLED", "SUSE Linux", QUOTED_ID},
    {"SLES", "SUSE Linux", QUOTED_ID},
    {"Container Linux by CoreOS", "Container Linux by CoreOS", PLAIN_ID},
    {"CoreOS Linux", "Container Linux by CoreOS", PLAIN_ID},
};

constexpr Distribution IN_REDHAT_RELEASE[] = {
    {"Fedora", "Fedora", MAJOR_RELEASE},
    {"CentOS", "CentOS", RELEASE},
    {"Scientific Linux", "Scientific Linux", RELEASE},
    {"Mandriva Linux", "Mandriva Linux", RELEASE},
    {"XenServer", "XenServer", XEN_RELEASE},
};

bool contains(const std::string& text, std::string_view part) {
    return text.find(part) != text.npos;
}

std::string firstLine(const std::string& text) { return substringBefore(text, "\n"); }

bool isFile(const char* path) {
    std::error_code error;
    return std::filesystem::is_regular_file(path, error);
}

// Nothing when it is no file or can't be read.
std::optional<std::string> contentOf(const char* path) {
    if (!isFile(path)) return std::nullopt;
    try {
        return readFile(path);
    } catch (const ZORVException&) {
        LOG(logger, DEBUG, "Failed to open file %s", path);
        return std::nullopt;
    }
}

bool readVersion(const std::string& text, Patterns patterns, OSRevision& found) {
    for (const char* pattern : patterns) {
        const std::vector<std::string> match = MatchRegex(text, pattern);
        if (match.size() < 2) continue;
        found.major = match[1];
        // The groups behind the first are joined: 1235, 6 and 0 become major 1235 and minor 6.0.
        // With a single group the minor version is 0.
        found.minor = match.size() == 2 ? "0" : joinStrings(std::span(match).subspan(2), ".");
        return true;
    }
    return false;
}

// The name is set only together with a version. Callers therefore test for the name unknown to
// learn that no pattern matched. The path serves the log alone.
OSRevision revisionOf(const char* name, const std::string& text, Patterns patterns,
                      const char* path) {
    OSRevision found;
    if (readVersion(text, patterns, found)) {
        found.name = name;
        found.edition = "standard";
    } else {
        LOG(logger, DEBUG, "Failed to detect OS version from %s", path);
    }
    return found;
}

const Distribution* distributionIn(const std::string& text, std::span<const Distribution> known) {
    for (const Distribution& distribution : known)
        if (contains(text, distribution.marker)) return &distribution;
    return nullptr;
}

std::string groupOf(const std::string& text, const char* pattern) {
    const std::vector<std::string> match = MatchRegex(text, pattern);
    return match.size() < 2 ? "" : match[1];
}

// Ubuntu and Linux Mint share the first file and differ in this one.
std::optional<OSRevision> ubuntuFamily() {
    const auto text = contentOf(LSB_RELEASE);
    if (!text) return std::nullopt;
    const bool isMint = contains(*text, "DISTRIB_ID=LinuxMint");
    const OSRevision found =
        revisionOf(isMint ? "Linux Mint" : "Ubuntu", *text, LSB_ID, LSB_RELEASE);
    // A Mint without a version leaves the decision to the older files, whereas an Ubuntu without
    // one ends the search as unknown.
    if (isMint && found.name == "unknown") return std::nullopt;
    return found;
}

// Detects the system from /etc/os-release. Returns nothing when the older release files must
// decide.
std::optional<OSRevision> DetectOSRevLinux2() {
    const auto text = contentOf(OS_RELEASE);
    if (!text) return std::nullopt;
    // Only the first line decides the distribution, and the version is then looked for in the
    // lines after it.
    const std::string title = firstLine(*text);
    const Distribution* distribution = distributionIn(title, IN_OS_RELEASE);
    if (!distribution && contains(title, "Ubuntu")) return ubuntuFamily();
    if (!distribution) {
        LOG(logger, DEBUG, "Failed to detect OS version from %s", OS_RELEASE);
        return std::nullopt;
    }
    const OSRevision found = revisionOf(distribution->name, text->substr(title.size()),
                                        distribution->patterns, OS_RELEASE);
    if (found.name == "unknown") return std::nullopt;
    // /etc/redhat-release also tells the edition, but a container may lack that file.
    if (found.name == "Red Hat Enterprise Linux" && !isFile("/.dockerinit")) return std::nullopt;
    return found;
}

// Takes the whole release line, for example Red Hat Enterprise Linux Server release 7.9 (Maipo):
// the version is 7.9, and the word between Linux and release, Server, gives the edition.
OSRevision enterpriseLinux(const char* name, const std::string& line, const char* path) {
    OSRevision found = revisionOf(name, line, RELEASE, path);
    if (found.name == "unknown") return found;
    // Older lines give the update in words: release 4 (Nahant Update 8) is first read as 4.0 and
    // then becomes 4.8.
    if (const std::string update = groupOf(line, "Update" BLANK NUMBER); !update.empty())
        found.minor = update;
    const std::string product = groupOf(line, "Enterprise Linux" BLANK "(.+)" BLANK "release");
    // Up to version 4 the product isn't looked at. From 5 on, a line with neither word, such as
    // Red Hat Enterprise Linux release 8.5, gives the edition unknown.
    if (found.majorNumber() <= 4 || contains(product, "Server")) {
        found.edition = "server";
    } else {
        found.edition = contains(product, "Client") ? "desktop" : "unknown";
    }
    return found;
}

std::optional<OSRevision> oracleRelease() {
    // Without its own file the line is read from /etc/redhat-release, and /etc/oracle-release only
    // shows that this is Oracle Linux.
    const bool hasOwnFile = isFile("/etc/enterprise-release");
    if (!hasOwnFile && !isFile("/etc/oracle-release")) return std::nullopt;
    const char* path = hasOwnFile ? "/etc/enterprise-release" : "/etc/redhat-release";
    const auto text = contentOf(path);
    if (!text) return std::nullopt;
    const std::string line = firstLine(*text);
    return contains(line, "Enterprise Linux") ? enterpriseLinux("Oracle Linux", line, path)
                                              : OSRevision();
}

std::optional<OSRevision> amazonRelease() {
    const auto text = contentOf("/etc/system-release");
    if (!text) return std::nullopt;
    OSRevision found;
    if (contains(firstLine(*text), "Amazon Linux AMI")) found.name = "Amazon Linux AMI";
    return found;
}

std::string mandrivaEdition(const std::string& line) {
    // Mandriva Linux release 2010.0 has nothing between the words and counts as desktop; with
    // Enterprise Server there it is a server.
    const std::string product = groupOf(line, "Mandriva Linux" BLANK "(.+)" BLANK "release");
    if (product.empty()) return "desktop";
    return contains(product, "Server") ? "server" : "unknown";
}

std::optional<OSRevision> redhatRelease() {
    constexpr const char* PATH = "/etc/redhat-release";
    const auto text = contentOf(PATH);
    if (!text) return std::nullopt;
    const std::string line = firstLine(*text);
    if (contains(line, "Enterprise Linux"))
        return enterpriseLinux("Red Hat Enterprise Linux", line, PATH);
    const Distribution* distribution = distributionIn(line, IN_REDHAT_RELEASE);
    // The file exists, so the answer is final: when amazonRelease knows nothing either, the system
    // is unknown and no further detector is asked.
    if (!distribution) return amazonRelease().value_or(OSRevision());
    OSRevision found = revisionOf(distribution->name, line, distribution->patterns, PATH);
    if (found.name == "Mandriva Linux") found.edition = mandrivaEdition(line);
    return found;
}

std::optional<OSRevision> suseRelease() {
    constexpr const char* PATH = "/etc/SuSE-release";
    const auto content = contentOf(PATH);
    if (!content) return std::nullopt;
    const std::string text = upper(*content);
    // Must come before the test for SUSE, which the name OPENSUSE contains too.
    if (contains(text, "OPEN")) return revisionOf("openSUSE", text, SUSE_VERSION, PATH);
    OSRevision found;
    if (contains(text, "SUSE")) found = revisionOf("SUSE Linux", text, SUSE_VERSION, PATH);
    if (found.name == "unknown") return found;
    if (contains(text, "DESKTOP")) {
        found.edition = "desktop";
    } else {
        found.edition = contains(text, "SERVER") || contains(text, "SLES") ? "server" : "unknown";
    }
    return found;
}

std::optional<OSRevision> unitedLinuxRelease() {
    const auto text = contentOf("/etc/UnitedLinux-release");
    if (!text) return std::nullopt;
    // A 1.x release of UnitedLinux is reported as SUSE Linux 8.0.
    return contains(*text, "VERSION = 1.") ? OSRevision{"SUSE Linux", "8", "0", "standard"}
                                           : OSRevision();
}

// The release that a version between two releases belongs to: they come in April and October, and
// once came in June.
void normalizeUbuntu(OSRevision& found) {
    // The numbers are year and month. 11.07 lies between April and October and becomes 11.10; 9.02
    // becomes 9.04; 11.04 and 11.10 stay as they are.
    int year = found.majorNumber();
    const int month = found.minorNumber();
    if (year == 6 && month <= 6) {
        found.minor = "06";
    } else if (year == 6 || month > 10) {
        // After October the next release is that of the following April: 12.12 becomes 13.04.
        ++year;
        found.minor = "04";
    } else {
        found.minor = month > 4 ? "10" : "04";
    }
    found.major = std::to_string(year);
}

std::optional<OSRevision> lsbRelease() {
    const auto text = contentOf(LSB_RELEASE);
    if (!text) return std::nullopt;
    if (contains(*text, "DISTRIB_ID=Ubuntu")) {
        OSRevision found = revisionOf("Ubuntu", *text, LSB_ID, LSB_RELEASE);
        if (found.name != "unknown") normalizeUbuntu(found);
        return found;
    }
    if (contains(*text, "DISTRIB_ID=\"Container Linux by CoreOS\"") ||
        contains(*text, "DISTRIB_ID=\"CoreOS Linux\""))
        return revisionOf("Container Linux by CoreOS", *text, LSB_LONG_ID, LSB_RELEASE);
    return OSRevision();
}

std::optional<OSRevision> debianVersion() {
    constexpr const char* PATH = "/etc/debian_version";
    const auto text = contentOf(PATH);
    if (!text) return std::nullopt;
    OSRevision found = revisionOf("Debian", firstLine(*text), TWO_NUMBERS, PATH);
    // The name stays while the numbers are dropped; reportUnsupported then computes 0 and still
    // finds the system in the range for Debian.
    if (found.name != "unknown" && found.majorNumber() <= 4) found.major = found.minor = "unknown";
    return found;
}

// The first file that is there decides.
OSRevision DetectOSRevLinux() {
    // The order matters, since a system can have several of these files. Oracle Linux also carries
    // /etc/redhat-release, and Ubuntu /etc/debian_version, so the more specific detector is asked
    // first. A detector that returns the name unknown ends the search as well.
    for (const auto ask : {oracleRelease, redhatRelease, suseRelease, unitedLinuxRelease,
                           lsbRelease, debianVersion, amazonRelease})
        if (const auto found = ask()) return *found;
    LOG(logger, DEBUG, "Failed to detect this Linux distribution");
    return {};
}

// Releases that the product doesn't run on, as 100 * major + minor.
constexpr struct {
    const char* name;
    int first, last;
} UNSUPPORTED[] = {
    {"Amazon Linux AMI", 0, 201702}, {"Debian", 0, 499},         {"Fedora", 0, 1399},
    {"Fedora", 2000, 2099},          {"Linux Mint", 1200, 1299}, {"Linux Mint", 1400, 1699},
    {"Ubuntu", 1410, 1410},
};

void reportUnsupported(const OSRevision& found) {
    // Ubuntu 14.10 gives 1410, and Amazon Linux AMI 2017.03 gives 201703, just past the range that
    // ends at 201702. A match is only logged; the caller's result doesn't change.
    const int number = 100 * found.majorNumber() + found.minorNumber();
    for (const auto& release : UNSUPPORTED)
        if (found.name == release.name && number >= release.first && number <= release.last)
            LOG(logger, DEBUG, "%s version %s detected, does not support", release.name,
                found.version().c_str());
}

OSRevision DetectOSRevSolaris(const utsname& kernel) {
    const std::string release = kernel.release;
    const size_t dot = release.find('.');
    // Solaris tells its version behind the dot of the kernel release: 5.10 means 10. Without a dot
    // the number is 0, which ends as unknown unless /etc/release says Express.
    const int number = dot == release.npos ? 0 : atoi(release.c_str() + dot + 1);
    const OSRevision numbered{"Solaris", std::to_string(number), "0", "standard"};

    const std::string text = contentOf("/etc/release").value_or("");
    if (contains(text, "OpenSolaris")) return {};
    if (contains(text, "Express")) return numbered;
    // Above 10, the minor version stands in the kernel's version text, where 11.4.0.15.0 gives
    // 11.4.
    if (number > 10) return revisionOf("Solaris", kernel.version, TWO_NUMBERS, "uname");
    return number > 0 ? numbered : OSRevision();
}

OSRevision DetectOSRevAix(const utsname& kernel) {
    // AIX puts the major number into version and the minor one into release: 7 and 2 give 7.2.
    // Text without a leading number makes atoi return 0.
    const int major = atoi(kernel.version);
    if (major <= 0) return {};
    return {"AIX", std::to_string(major), std::to_string(atoi(kernel.release)), "standard"};
}

OSRevision DetectOSRevHpux(const utsname& kernel) {
    // A release such as B.11.31 gives 11.31.
    static constexpr const char* VERSION[] = {"B\\." NUMBER "\\." NUMBER};
    return revisionOf("HP-UX", kernel.release, VERSION, "uname");
}

}  // namespace

std::string OSRevision::version() const {
    return name == "unknown" ? "unknown" : major + "." + minor;
}

// atoi stops at the first character that is no digit, here and in minorNumber, so 6.0 gives 6 and
// unknown gives 0.
int OSRevision::majorNumber() const { return atoi(major.c_str()); }

int OSRevision::minorNumber() const { return atoi(minor.c_str()); }

OSRevision DetectOSRev(const utsname& kernel) {
    const std::string family = kernel.sysname;
    if (contains(family, "Linux")) {
        const auto current = DetectOSRevLinux2();
        const OSRevision found = current ? *current : DetectOSRevLinux();
        reportUnsupported(found);
        return found;
    }
    if (contains(family, "SunOS")) return DetectOSRevSolaris(kernel);
    if (contains(family, "AIX")) return DetectOSRevAix(kernel);
    if (contains(family, "HP-UX")) return DetectOSRevHpux(kernel);
    return {};
}

OSRevision OSVersion() {
    utsname kernel;
    if (uname(&kernel) == 0) return DetectOSRev(kernel);
    LOG(logger, DEBUG, "Failed to detect OS family");
    return {};
}

}  // namespace zorv
