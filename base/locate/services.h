// The services for which controllers are looked up: one row each, for service records, settings,
// probes and the log alike.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv {

enum class ServiceType : uint8_t { ldap, gc, kdc, kpasswd, smb, ntp };

// What a controller says it can do; DS_FLAG in [MS-ADTS].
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
    // In settings and in the log.
    const char* name;
    // Where people read which services are blocked.
    const char* label;
    // The service record that lists the controllers. File and time servers have none of their own.
    const char* record;
    uint16_t port;
    DSFlag flag;

    // Stands for the service in a set.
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

// By its name in any case.
std::optional<ServiceType> findService(std::string_view name);

}  // namespace zorv
