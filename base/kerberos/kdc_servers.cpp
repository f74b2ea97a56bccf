#include "base/kerberos/kdc_servers.h"

#include <krb5.h>
#include <netdb.h>
#include <sys/socket.h>

#include <memory>
#include <utility>

#include "base/dns/sntp.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

LogCategory logger("dns.findkdc");

// The library waits up to 18 seconds for each controller, while a user is waiting to log on.
constexpr int MOST_CONTROLLERS = 3;

// The names of the controllers that this thread's request was sent to last, and what they were
// asked for.
thread_local std::vector<std::string> addressed;
thread_local KdcService addressedService = KdcService::kdc;
thread_local std::string addressedRealm;

// The controllers that `withKdcFailover` no longer sends the request to.
struct GivenUp {
    std::vector<std::string> names{};
    // Whether the last one has answered, but found our clocks to differ. It still counts as the
    // best, so another one has to be searched for.
    bool hasOtherTime = false;
};
thread_local GivenUp* givenUp = nullptr;

std::optional<std::vector<KdcServer>> locate(const std::string& realm, KdcService service) {
    try {
        auto servers = locateKdcSlot()(realm, service);
        addressed.clear();
        if (!servers) return servers;
        std::erase_if(*servers, [](const KdcServer& server) {
            return givenUp && listContains(givenUp->names, server.name, Case::exact);
        });
        if (servers->empty() && givenUp && givenUp->hasOtherTime)
            *servers = locateOtherKdcSlot()(realm, givenUp->names);
        addressedService = service;
        addressedRealm = realm;
        for (const KdcServer& server : *servers)
            if (!server.name.empty()) addressed.push_back(server.name);
        return servers;
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Locating the controllers of %s failed: %s", realm.c_str(), e.what());
        return std::vector<KdcServer>();
    }
}

bool isUnanswered(krb5_error_code code) {
    return code == KRB5_KDC_UNREACH || code == KRB5KDC_ERR_SVC_UNAVAILABLE;
}

// Repeats a request that was refused with `refusal` because the clocks differ, with one other
// controller: when it says the same, our clock is wrong, and all others would say so too. Only when
// it accepts the request, the first one is reported.
krb5_error_code askForOtherTime(const std::function<krb5_error_code()>& request,
                                krb5_error_code refusal) {
    const std::vector<std::string> refusing = std::exchange(addressed, {});
    givenUp->names.insert(givenUp->names.end(), refusing.begin(), refusing.end());
    givenUp->hasOtherTime = true;
    const krb5_error_code code = request();
    if (isClockError(code)) reportWrongClock(addressedRealm);
    if (isUnanswered(code)) reportUnreachableKdcs();
    if (isUnanswered(code) || code == KRB5_REALM_CANT_RESOLVE) return refusal;
    if (code) return code;
    for (const std::string& name : refusing) {
        LOG(logger, WARN, "The clock of the KDC %s is off: another one accepts our time",
            name.c_str());
        kdcUnreachableSlot()(name);
    }
    return 0;
}

}  // namespace

std::vector<in_addr_t> ResolveName(const std::string& host) {
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (const int result = getaddrinfo(host.c_str(), nullptr, &hints, &found)) {
        LOG(logger, DEBUG, "Failed to lookup %s res=%d", host.c_str(), result);
        return {};
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    std::vector<in_addr_t> addresses;
    for (; found; found = found->ai_next)
        addresses.push_back(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr);
    return addresses;
}

std::optional<std::vector<std::string>> findKdcServers(const std::string& realm,
                                                       KdcService service) {
    const int type = static_cast<int>(service);
    const int defaultPort = service == KdcService::kdc ? 88 : 464;
    LOG(logger, DEBUG, "DC locator for %s, service:%s(%d), default port:%d", realm.c_str(),
        service == KdcService::kdc ? "KDC" : "KPASSWD", type, defaultPort);
    const auto located = locate(realm, service);
    if (!located) return std::nullopt;

    std::vector<std::string> servers;
    for (const KdcServer& server : *located) {
        const int port = server.port ? server.port : defaultPort;
        for (const in_addr_t address : ResolveName(server.host)) {
            std::string entry = ipv4ToText(address) + ":" + std::to_string(port);
            LOG(logger, DEBUG, "hostname %s port %d toAddrString %s ", server.host.c_str(), port,
                entry.c_str());
            if (!listContains(servers, entry, Case::exact)) servers.push_back(std::move(entry));
        }
    }
    if (servers.empty()) {
        const std::string reason =
            located->empty()
                ? VS("Unable to locate service (type %d) (port:%d) for domain %s ", type,
                     defaultPort, realm.c_str())
                : VS("Failed to find any service (type %d) for %s", type, realm.c_str());
        LOG(logger, DEBUG, "%s", reason.c_str());
        throw KerberosException(reason, KRB5_REALM_CANT_RESOLVE);
    }
    return servers;
}

void reportUnreachableKdcs() noexcept {
    try {
        for (const std::string& name : std::exchange(addressed, {})) {
            LOG(logger, INFO, "The KDC %s does not answer", name.c_str());
            if (givenUp) givenUp->names.push_back(name);
            kdcUnreachableSlot()(name);
        }
    } catch (const std::exception& e) {
        LOG(logger, WARN, "Cannot report a KDC that does not answer: %s", e.what());
    }
}

bool isClockError(krb5_error_code code) {
    return code == KRB5KRB_AP_ERR_SKEW || code == KRB5KRB_AP_ERR_TKT_NYV;
}

krb5_error_code withKdcFailover(const std::function<krb5_error_code()>& request) {
    struct Scope : GivenUp {
        GivenUp* const outer = std::exchange(givenUp, this);
        ~Scope() { givenUp = outer; }
    } failed;
    for (int attempt = 1;; ++attempt) {
        const size_t failedBefore = failed.names.size();
        addressed.clear();
        const krb5_error_code code = request();
        if (isClockError(code) && addressedService == KdcService::kdc && !addressed.empty())
            return askForOtherTime(request, code);
        // When no further controller is found, the more useful error is that the first did not
        // answer.
        if (code == KRB5_REALM_CANT_RESOLVE && attempt > 1) return KRB5_KDC_UNREACH;
        if (!isUnanswered(code)) return code;
        reportUnreachableKdcs();
        if (failed.names.size() == failedBefore || attempt == MOST_CONTROLLERS) return code;
    }
}

}  // namespace zorv
