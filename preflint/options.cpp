/*
 * Turns the command line into fields of `settings()`. `getopt_long` delivers one option at a time
 * to `parseOption`, and the domain and the default groups are settled after the loop, because they
 * depend on which groups were chosen. Usage errors, --help and --version leave from any depth by
 * throwing `Exit`, which `parseOptions` turns into its return value. An unacceptable -m path
 * passes through as a StartupFailure instead.
 */
#include "preflint/options.h"

#include <getopt.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include "base/foundation/text.h"
#include "base/foundation/version.h"
#include "preflint/settings.h"
#include "preflint/startup_failure.h"

namespace preflint {
namespace {

constexpr const char* USAGE = R"( 
Usage: preflint [domain] [options]
 
domain: The name of the domain to be tested. Required for -t net and -t ad.
 
options:
  --servername, -s <domain controller>
                   Connects to a specified domain controller when doing network
                   diagnostics. This option suppresses -a, -S and -b
                   if combined with them.
  --alldc, -a      Forces scan of all domain controllers.
                   This option suppresses -S and -b if combined with them.
  --siteonly, -S   Forces scan all DCs in the first detected site.
                   This option suppresses -b if both specified.
  --bigdomain, -b <n>
                   The scan stops if the specified number of DCs is reached.
                   The default is 10.
  --xml, -x <filename>
                   Writes output in XML format,
                   -x - writes xml to stdout.
  --tmp_path, -m <path>
                   The directory in which preflint creates temporary files during check. 
                   You need to set execute permission on this directory, or preflint will fail to run,
                   The default is /tmp for normal user, and /var/velmora/tmp for root.
  --skip-ntp, -N
                   Skip checking DC NTP port.
  --test, -t <os|net|ad>
                   Runs a subset of tests; multiple subsets can be specified
                   as -t os -t net. -t ad implies -t net. ad and net require
                   the domain to be specified, while os does not.
  --dnsmarg, -T    Specify the DNS marginal threshold time. The default is 0.1 sec.
  --xdomain, -X    Check the trusts as well
  --user, -u       The user name. If none specified look for a Kerberos
                   credential cache for the current user. If none found
                   use 'Administrator'.
  --password, -p   Password for user. Prompts if none supplied.
  --performance, -P
                   Output a warning message if there is only one DC for a domain.
  --check-space, -c </var space:/opt space:/tmp space>
                   Check the required directory space under /var, /opt and /tmp in MB respectively,
                   and if the value is not given or incorrect, the default value will be used.
  --recursive, -r  Send recursive DNS requests. Some caching-only DNS servers only accept
                   recursive DNS requests, such as dnscache of djbdns. If this option is not
                   set, this kind of DNS server is reported as offline.
  --verbose, -V    May be combined with above options. Sends diagnostics to
                   stderr and keep the temp directory created by preflint.
  --version, -v    Shows version information.
  --help, -h       Shows this help text.
 
Exit status:
  0  Success.
  1  Usage error.
  2  Warnings.
  3  Fatals.
  4  System error.
)";

// A colon marks a letter that takes an argument, and has to agree with `required_argument` in the
// table below. Long options return the same letters, so "--servername dc1" and "-s dc1" both reach
// the case 's' of `parseOption`.
constexpr const char* SHORT_OPTIONS = "s:SvVhd:t:T:ax:m:b:Xu:p:c:PNr";
// The empty entry at the end tells `getopt_long` where the table stops.
constexpr option LONG_OPTIONS[] = {
    {"servername", required_argument, nullptr, 's'},
    {"siteonly", no_argument, nullptr, 'S'},
    {"verbose", no_argument, nullptr, 'V'},
    {"version", no_argument, nullptr, 'v'},
    {"help", no_argument, nullptr, 'h'},
    {"extradomain", required_argument, nullptr, 'd'},
    {"test", required_argument, nullptr, 't'},
    {"alldc", no_argument, nullptr, 'a'},
    {"xml", required_argument, nullptr, 'x'},
    {"tmp_path", required_argument, nullptr, 'm'},
    {"bigdomain", required_argument, nullptr, 'b'},
    {"xdomain", no_argument, nullptr, 'X'},
    {"user", required_argument, nullptr, 'u'},
    {"password", required_argument, nullptr, 'p'},
    {"dnsmarg", required_argument, nullptr, 'T'},
    {"performance", no_argument, nullptr, 'P'},
    {"skip-ntp", no_argument, nullptr, 'N'},
    {"check-space", required_argument, nullptr, 'c'},
    {"recursive", no_argument, nullptr, 'r'},
    {},
};

// Thrown to end the parsing with an exit code.
struct Exit {
    int code;
};

// Never returns, which is why callers need no `break` or `return` after it. The text goes to
// stdout for errors as well as for --help.
[[noreturn]] void usageExit(int code) {
    fputs(USAGE, stdout);
    throw Exit{code};
}

// Each -t adds to the earlier ones, so "-t os -t net" chooses both. The name must arrive in lower
// case.
void parseTestOption(const std::string& name) {
    PrecheckSettings& chosen = settings();
    if (name == "os") {
        chosen.runOs = true;
    } else if (name == "net") {
        chosen.runNet = true;
    } else if (name == "ad") {
        // The ad group runs only after the net group has succeeded, so choosing it has to choose
        // both. It follows that `runAd` is never set here without `runNet`.
        chosen.runNet = chosen.runAd = true;
    } else {
        usageExit(1);
    }
}

int parseLimit(const char* number) {
    const int64_t limit = stringToInt64(number);
    if (limit <= 0) usageExit(1);
    // Caps the number before the cast, which would otherwise change it: 3000000000 becomes
    // 2147483647.
    return static_cast<int>(std::min<int64_t>(limit, INT_MAX));
}

void checkTempPathForm(const std::string& path) {
    if (!path.starts_with('/') || path == "/")
        throw StartupFailure("The temporary file path '" + path +
                                 "' must start with '/' and not be the root directory.",
                             1);
}

bool isSecureDirectory(const std::string& path) {
    struct stat status;
    // `lstat` looks at a symbolic link itself, which then fails the directory test. The owner must
    // be root, others must not have write permission, and the group may have it only if it is
    // group 0. So mode 0775 passes for root:root but not for another group, and a /tmp with mode
    // 1777 fails, as the sticky bit isn't considered.
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == 0 &&
           !(status.st_mode & S_IWOTH) && (!(status.st_mode & S_IWGRP) || status.st_gid == 0);
}

// Whether nobody but root can put something else in the place of the directory.
bool isSecurePath(std::string path) {
    // With a slash at the end, the loop also examines the last directory. For "/var/velmora/tmp"
    // it looks at "/var", "/var/velmora" and "/var/velmora/tmp". A component that doesn't exist
    // makes the path fail.
    if (!path.ends_with('/')) path += '/';
    for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
        if (!isSecureDirectory(path.substr(0, slash))) return false;
    return true;
}

std::string parseTempPath(const std::string& path) {
    checkTempPathForm(path);
    // The form of the path is checked for every user, but its owners and permissions only when the
    // effective user is root.
    if (geteuid() == 0 && !isSecurePath(path))
        throw StartupFailure("The temporary file path '" + path +
                                 "' is not a secure path.\n"
                                 "Either there exists directory along the path that is a symlink, "
                                 "writable by users other than root or does not exist.",
                             1);
    return path;
}

void parseOption(int option, char* value) {
    PrecheckSettings& chosen = settings();
    // `value` is null for options without an argument. A dash at the front suggests that the
    // argument was forgotten: in "-s -a" the -a would be taken as the server name. For -x a lone
    // "-" is valid and only longer texts are refused. Passwords and user names may begin with a
    // dash, so -p and -u aren't listed.
    const bool looksLikeOption = value && value[0] == '-';
    if (looksLikeOption && (strchr("sdb", option) || (option == 'x' && value[1]))) usageExit(1);
    switch (option) {
        case 's':
            chosen.serverName = value;
            break;
        case 'S':
            chosen.siteOnly = true;
            break;
        case 'V':
            chosen.verbose = true;
            break;
        case 'v':
            puts(versionLine().c_str());
            throw Exit{0};
        case 'h':
            usageExit(0);
        case 'd':
            chosen.extraDomains.insert(value);
            break;
        case 't':
            parseTestOption(lower(value));
            break;
        case 'a':
            chosen.allDcs = true;
            break;
        case 'x':
            chosen.xmlPath = value;
            break;
        case 'm':
            chosen.temporaryRoot = parseTempPath(value);
            break;
        case 'b':
            chosen.dcLimit = parseLimit(value);
            break;
        case 'X':
            chosen.checkTrusts = true;
            break;
        case 'u':
            chosen.user = value;
            break;
        case 'p':
            chosen.password = Shredder(value);
            // Every user of the host can read the arguments of a process.
            explicit_bzero(value, strlen(value));
            break;
        case 'T':
            chosen.dnsMargin = strtod(value, nullptr);
            break;
        case 'P':
            chosen.performance = true;
            break;
        case 'N':
            chosen.skipNtp = true;
            break;
        case 'c':
            // Kept as text. `checkDiskSpace` has it split and replaces unusable parts with the
            // defaults, so a bad value is no usage error.
            chosen.checkSpace = value;
            break;
        case 'r':
            chosen.recursive = true;
            break;
        // `getopt_long` returns '?' for an unknown option and for a missing argument, and both end
        // here.
        default:
            usageExit(1);
    }
}

}  // namespace

std::string versionLine() { return "preflint (" + zorv::productVersionText() + ")"; }

std::optional<int> parseOptions(int argc, char** argv) {
    PrecheckSettings& chosen = settings();
    try {
        // Silences the messages of `getopt_long` itself, since the usage text is printed instead.
        opterr = 0;
        for (int option;
             (option = getopt_long(argc, argv, SHORT_OPTIONS, LONG_OPTIONS, nullptr)) != -1;)
            parseOption(option, optarg);

        // Testing `runNet` is enough, because -t ad sets it too.
        const bool onlyOs = chosen.runOs && !chosen.runNet;
        // `getopt_long` moves the operands behind the options, so the domain may stand before or
        // after them. Only the first operand is used, and with -t os alone it is ignored.
        if (!onlyOs && optind < argc) chosen.domain = lower(argv[optind]);
        // Drops the dot of a fully qualified name, so "Corp.Test." becomes "corp.test". This
        // precedes the check for an empty domain, so that "." alone is a usage error.
        if (chosen.domain.ends_with('.')) chosen.domain.pop_back();
        if (!onlyOs && chosen.domain.empty()) usageExit(1);
        // Without any -t all three groups run.
        if (!chosen.runOs && !chosen.runNet) chosen.runOs = chosen.runNet = chosen.runAd = true;
        return std::nullopt;
    } catch (const Exit& end) {
        return end.code;
    }
}

}  // namespace preflint
