// The services for which controllers are looked up. One table serves SRV look-ups, settings, probes
// and the log.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv {

enum class ServiceType : uint8_t { ldap, gc, kdc, kpasswd, smb, ntp };

// The capabilities that a controller announces; DS_FLAG in [MS-ADTS].
enum DSFlag : uint32_t {
    DS_GC = 0x4,
    DS_LDAP = 0x8,
    DS_KDC = 0x20,
    DS_TIME_SERVER = 0x40,
    DS_CLOSEST = 0x80,
    DS_WRITABLE = 0x100,
};

struct Service {
    ServiceType type;
    // The name in settings and in the log.
    const char* name;
    // The name in messages for people, such as the list of blocked services.
    const char* label;
    // The first label of the SRV name that lists the servers. SMB and NTP have no record of their
    // own.
    const char* record;
    uint16_t port;
    DSFlag flag;

    // The service's bit in a set of services.
    constexpr unsigned bit() const { return 1U << static_cast<unsigned>(type); }
};

inline constexpr std::array<Service, 6> SERVICES{{
    {ServiceType::ldap, "LDAP", "LDAP", "_ldap", 389, DS_LDAP},
    {ServiceType::gc, "GC", "GC", "_gc", 3268, DS_GC},
    {ServiceType::kdc, "KDC", "KDC", "_kerberos", 88, DS_KDC},
    {ServiceType::kpasswd, "KPASSWD", "KPasswd", "_kpasswd", 464, DS_KDC},
    {ServiceType::smb, "SMB", "SMB", "_ldap", 445, DS_LDAP},
    {ServiceType::ntp, "NTP", "NTP", "_ldap", 123, DS_TIME_SERVER},
}};

inline constexpr unsigned ALL_SERVICES = (1U << SERVICES.size()) - 1;

constexpr const Service& serviceOf(ServiceType type) { return SERVICES[static_cast<size_t>(type)]; }

// The service with this `name`, in any case.
std::optional<ServiceType> findService(std::string_view name);

}  // namespace zorv
