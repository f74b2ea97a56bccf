/*
 * Derives this host's names from two sources: the system's host name with the resolver, and the
 * stored settings. The joined names build on each other: the account name needs the pre-Windows
 * 2000 name, which, when not stored, comes from the first label of the joined name. The exception
 * for a host that has not joined passes through that chain.
 */
#include "base/system/host_names.h"

#include <netdb.h>
#include <unistd.h>

#include <memory>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

LogCategory logger("base.osutil");

constexpr const char* HOST = "host";
constexpr const char* PRE_WINDOWS_2000_HOST = "prew2k.host";

std::string hostName() {
    // Zeroed, with the last byte withheld from `gethostname`, so the name is terminated even if it
    // was cut off.
    char name[256] = {};
    return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

std::string canonicalName(const std::string& host) {
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_flags = AI_CANONNAME;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return {};
    // Frees the list on return; the result is copied into a string before that.
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    return found->ai_canonname ? found->ai_canonname : "";
}

}  // namespace

std::string shortLocalHostName() { return lower(substringBefore(hostName(), ".")); }

std::string fullLocalHostName() {
    const std::string name = hostName();
    if (name.empty()) return {};
    const std::string canonical = canonicalName(name);
    return lower(canonical.empty() ? name : canonical);
}

std::string joinedHostName() {
    const std::string name = loadSetting(HOST);
    // A process that leaves the domain remembers the empty value.
    if (name.empty()) throw IOException("This host has not joined a domain");
    return lower(name);
}

std::string shortJoinedHostName() {
    const std::string name = joinedHostName();
    const size_t dot = name.find('.');
    if (dot == name.npos) {
        LOG(logger, ERROR, "No dots found in the joinname %s.", name.c_str());
        return {};
    }
    return name.substr(0, dot);
}

std::string preWin2kHostName() {
    // Returned without `lower`, so the stored case survives. An empty value counts as not stored.
    if (std::string stored = loadSettingWithDefault(PRE_WINDOWS_2000_HOST, ""); !stored.empty())
        return stored;
    std::string name = shortJoinedHostName();
    // An empty name, from a joined name without a dot, is not saved.
    if (getuid() == 0 && !name.empty()) {
        try {
            saveSetting(PRE_WINDOWS_2000_HOST, name, SettingAccess::open);
        } catch (const ZORVException&) {
            // The next caller works it out again.
        }
    }
    return name;
}

// The case is dropped here: "SRV7-NB" gives "srv7-nb$".
std::string machineAccountName() { return lower(preWin2kHostName()) + "$"; }

}  // namespace zorv
