#include "base/locate/probes.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <atomic>
#include <vector>

#include "base/dns/sntp.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/locate/exclusions.h"
#include "base/locate/kdc_probe.h"
#include "base/locate/kset.h"
#include "base/locate/side_by_side.h"
#include "base/locate/slots.h"
#include "base/locate/sweep_pattern.h"
#include "base/system/connectutil.h"
#include "base/system/smb_probe.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

constexpr unsigned LDAP = serviceOf(ServiceType::ldap).bit();
constexpr unsigned GC = serviceOf(ServiceType::gc).bit();
constexpr unsigned KDC = serviceOf(ServiceType::kdc).bit();
constexpr unsigned KPASSWD = serviceOf(ServiceType::kpasswd).bit();
constexpr unsigned SMB = serviceOf(ServiceType::smb).bit();
constexpr unsigned NTP = serviceOf(ServiceType::ntp).bit();

Deadline serviceDeadline(Deadline deadline) {
    return deadline.within(
        Props().getTimeout(PN::QUORAD_TCP_CONNECT_TIMEOUT, defaults::QUORAD_TCP_CONNECT_TIMEOUT));
}

bool usesKerberosOverUdp() {
    return !Props().getBool(PN::KRB5_FORCETCP, defaults::KRB5_FORCETCP) &&
           Props().getInt(PN::KRB5_UDP_PREFERENCE_LIMIT, 2) >= 2;
}

bool TryKerbUdp(const std::string& address, Deadline deadline) {
    if (!usesKerberosOverUdp()) {
        LOG(logger, TRACE, "skipping KDC UDP probe - configured for TCP only");
        return false;
    }
    const Deadline end = serviceDeadline(deadline);
    for (const auto timeout : readSweepPattern(SweepPattern::deep))
        if (probeKdcOverUdp(address, end.within(timeout)) == 0) return true;
    return false;
}

bool needsPasswordChange(const DCInfo& dc) {
    if (Props().getBool(PN::PAM_ALLOW_PASSWORD_CHANGE, true)) return true;
    if (dc.domain == getKsetDomain() &&
        Props().getTime(PN::QUORAD_KRB5_PASSWORD_CHANGE_INTERVAL, 'd', 28) != 0)
        return true;
    LOG(logger, DEBUG, "Skipping probing the the KPasswd Port for the domain: %s",
        dc.domain.c_str());
    return false;
}

// These three return the set of those `services` that don't answer.

unsigned probeTcpServices(const DCInfo& dc, unsigned services, Deadline deadline) {
    unsigned wanted = services & KDC && !TryKerbUdp(dc.address, deadline) ? KDC : 0;
    if (needsPasswordChange(dc)) wanted |= KPASSWD;
    if (isDirectoryDomain(dc.domain)) wanted |= LDAP;
    if (dc.has(DS_GC)) wanted |= GC;
    wanted &= services;
    if (!wanted) return 0;

    std::vector<int> ports;
    for (const Service& service : SERVICES)
        if (wanted & service.bit()) ports.push_back(service.port);
    const std::vector<int> open = CheckGoodPort(dc.address, ports, serviceDeadline(deadline));
    for (const Service& service : SERVICES)
        if (std::ranges::count(open, service.port)) wanted &= ~service.bit();
    return wanted;
}

unsigned probeFileService(const DCInfo& dc, unsigned services, Deadline deadline) {
    if (!(services & SMB)) return 0;
    sockaddr_in server{};
    server.sin_family = AF_INET;
    server.sin_port = htons(serviceOf(ServiceType::smb).port);
    server.sin_addr.s_addr = inet_addr(dc.address.c_str());
    std::string error;
    return TrySmbNegotiate(server, error, serviceDeadline(deadline)) == 0 ? 0 : SMB;
}

unsigned probeTimeService(const DCInfo& dc, unsigned services, Deadline deadline) {
    if (!(services & NTP) || !dc.has(DS_TIME_SERVER)) return 0;
    if (!Props().getBool(PN::QUORAD_SNTP_ENABLED, defaults::QUORAD_SNTP_ENABLED)) {
        LOG(logger, DEBUG, "Time sync with domain is disabled, skip probing NTP port on server %s.",
            dc.name.c_str());
        return 0;
    }
    constexpr int ATTEMPTS = 3;
    const Deadline end = serviceDeadline(deadline);
    for (int attempt = 1; attempt <= ATTEMPTS && !end.hasPassed(); ++attempt) {
        try {
            getNtpTime(dc.address, end);
            return 0;
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "TryNTP attempt %d: %s", attempt, e.what());
        }
    }
    return NTP;
}

// What a service needs of a controller, as two sets of services: those that it must announce in its
// flags, and those whose ports must be open. A service is of no use without tickets for it, and
// tickets are of no use without the means to change a password.
struct Needs {
    unsigned flags;
    unsigned open;
};

Needs needsOf(ServiceType service, const DCInfo& dc) {
    const unsigned directory = isDirectoryDomain(dc.domain) ? LDAP : 0;
    switch (service) {
        case ServiceType::ldap:
            return {LDAP | KDC, LDAP | KDC | KPASSWD};
        case ServiceType::gc:
            return {GC | KDC, GC | KDC | KPASSWD};
        case ServiceType::kdc:
        case ServiceType::kpasswd:
            return {directory | KDC, directory | KDC | KPASSWD};
        case ServiceType::smb:
            return {LDAP | KDC, directory | SMB | KDC | KPASSWD};
        case ServiceType::ntp:
            break;
    }
    return {NTP, NTP};
}

bool isReachable(const DCInfo& dc, unsigned services) {
    if (!(dc.blockedServices & services)) return true;
    LOG(logger, DEBUG, "Skipping %s because of blocked ports: %s", dc.name.c_str(),
        blockedServicesText(dc).c_str());
    return false;
}

}  // namespace

bool isProbedFor(ServiceType service, const DCInfo& dc) {
    return !(dc.untriedServices & needsOf(service, dc).open);
}

void ProbePorts(DCInfo& dc, std::optional<ServiceType> purpose, Deadline deadline) {
    const unsigned services =
        dc.untriedServices & (purpose ? needsOf(*purpose, dc).open : ALL_SERVICES);
    const auto start = monotonicNow();
    std::atomic<unsigned> blocked{0};
    sideBySide(std::array{probeTcpServices, probeFileService, probeTimeService},
               [&](const auto& probe) { blocked |= probe(dc, services, deadline); });
    dc.blockedServices |= blocked;
    dc.untriedServices &= ~services;
    if (blocked)
        LOG(logger, INFO, "The following services appear to be blocked for DC %s: %s",
            dc.name.c_str(), blockedServicesText(dc).c_str());
    LOG(logger, DEBUG, "ProbePorts complete for %s. Elapsed time %f secs", dc.name.c_str(),
        std::chrono::duration<double>(monotonicNow() - start).count());
}

bool CheckGoodService(ServiceType type, const DCInfo& dc, bool writable) {
    if (isMitRealmSlot()(dc.domain)) {
        if (type == ServiceType::kdc || type == ServiceType::kpasswd)
            return isReachable(dc, serviceOf(type).bit());
        LOG(logger, DEBUG, "ServiceType: %s not supported for MIT Realm: %s", serviceOf(type).label,
            dc.domain.c_str());
        return false;
    }
    const Needs needs = needsOf(type, dc);
    for (const Service& service : SERVICES) {
        if (!(needs.flags & service.bit()) || dc.has(service.flag)) continue;
        LOG(logger, TRACE, "skipping not %s", service.label);
        return false;
    }
    if (writable && !dc.has(DS_WRITABLE)) {
        LOG(logger, TRACE, "skipping not writable");
        return false;
    }
    return isReachable(dc, needs.open);
}

}  // namespace zorv
