#include "cardrig/packages.h"

#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/program_output.h"

namespace smartcard {
namespace {

using namespace zorv;

constexpr PkgInfo RequiredPkgs[] = {{"nss-tools", 5, "3.11.9"}, {"pcsc-lite", 5}, {"opensc", 8}};
constexpr std::chrono::seconds QUERY_TIMEOUT{9};

// The first word that `rpm` prints for the package in that format; empty when the query fails.
std::string queryPackage(const char* format, const char* package) {
    try {
        const ProgramResult result =
            runProgram("/usr/bin/env", {"env", "rpm", "-q", "--queryformat", format, package}, {},
                       {.deadline = Deadline::after(QUERY_TIMEOUT)});
        if (WIFSIGNALED(result.status)) fputs("RPM query terminated abnormally\n", stderr);
        const auto words = tokenize(result.output, " \t\r\n");
        if (result.succeeded() && !words.empty()) return words.front();
    } catch (const TimeoutException&) {
        fputs("RPM query timed out\n", stderr);
    } catch (const SystemException& e) {
        fprintf(stderr, "%s\n", e.what());
    }
    return {};
}

std::optional<std::array<int, 3>> numbersOf(const std::string& version) {
    std::array<int, 3> numbers{};
    if (sscanf(version.c_str(), "%9d.%9d.%9d", &numbers[0], &numbers[1], &numbers[2]) != 3)
        return std::nullopt;
    return numbers;
}

void print_req_pkgs() {
    fputs("Required packages:\n", stderr);
    for (const PkgInfo& package : RequiredPkgs) {
        std::string line = package.pkgName;
        if (package.minVersion) line += VS("-%s", package.minVersion);
        if (package.minVersion && package.minRelease) line += VS("-%s", package.minRelease);
        fprintf(stderr, "%s\n", line.c_str());
    }
    fputs(
        "\nPlease make sure above requirements have been satisfied before using smart card "
        "features.\n",
        stderr);
}

}  // namespace

PkgInfo::Status PkgInfo::checkStatus(int osRelease, std::string& message) const {
    if (osRelease < minOsRelease) return Status::fine;
    const std::string version = queryPackage("%{VERSION}", pkgName);
    if (version.empty()) {
        message = VS("Package %s does not exist\n", pkgName);
        return Status::missing;
    }
    if (!minVersion) return Status::fine;
    if (numbersOf(version) < numbersOf(minVersion)) {
        message =
            VS("Min version check failed for %s : %s > %s\n", pkgName, minVersion, version.c_str());
        return Status::versionTooOld;
    }
    if (!minRelease) return Status::fine;
    const std::string release = queryPackage("%{RELEASE}", pkgName);
    if (release.empty() || stringToInt64(release) >= stringToInt64(minRelease)) return Status::fine;
    message = VS("Min version check failed for %s : %s-%s > %s-%s\n", pkgName, minVersion,
                 minRelease, version.c_str(), release.c_str());
    return Status::releaseTooOld;
}

bool checkPackages(int osRelease) {
    auto worst = PkgInfo::Status::fine;
    for (const PkgInfo& package : RequiredPkgs) {
        std::string message;
        worst = std::max(worst, package.checkStatus(osRelease, message));
        fputs(message.c_str(), stderr);
        if (worst == PkgInfo::Status::missing) break;
    }
    if (worst == PkgInfo::Status::fine) return true;
    fputs("\n", stderr);
    print_req_pkgs();
    fputs("\n", stderr);
    return worst != PkgInfo::Status::missing;
}

}  // namespace smartcard
