// The defaults of those keys of the configuration that are read in more than one place. Each has
// the name of its key in config_keys.h. All other defaults stand where their keys are read.
#pragma once

namespace zorv::defaults {

inline constexpr int DNS_STARTUP_SWEEP_COUNT = 10;
inline constexpr int DOMAIN_LIVE_CACHE_REFRESH = 3600;
inline constexpr bool KRB5_FORCETCP = true;
inline constexpr bool KRB5_SUPPORT_ALT_IDENTITIES = true;
inline constexpr bool KRB5_UNIQUE_CACHE_FILES = true;
inline constexpr bool KSET_FILES_DISABLED = false;
inline constexpr bool QUORAD_CACHE_UPN_INDEX = false;
inline constexpr bool QUORAD_CACHE_USE_PREFERRED_LOGIN_DOMAINS = false;
inline constexpr bool QUORAD_DNS_CACHINGSERVER = false;
inline constexpr bool QUORAD_FORCE_SALT_LOOKUP = true;
inline constexpr bool QUORAD_GET_BUILTIN_MEMBERSHIP = false;
inline constexpr bool QUORAD_GET_GROUP_MEMBERSHIP = true;
inline constexpr bool QUORAD_GET_PRIMARYGROUP_MEMBERSHIP = false;
inline constexpr bool KRB5_ALLOW_WEAK_CRYPTO = true;
inline constexpr bool QUORAD_KRB5_AUTOEDIT = true;
inline constexpr bool QUORAD_KRB5_USE_ADDRESSES = false;
inline constexpr int QUORAD_LDAP_SOCKET_TIMEOUT = 5;
inline constexpr bool QUORAD_LDAP_TRUST_ENABLED = true;
inline constexpr bool QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY = false;
inline constexpr int QUORAD_LDAP_TRUST_TIMEOUT = 5;
inline constexpr bool QUORAD_NEXT_CLOSEST_SITE_LOOKUP_ENABLED = true;
inline constexpr bool QUORAD_SNTP_ENABLED = true;
inline constexpr int QUORAD_TCP_CONNECT_TIMEOUT = 10;
inline constexpr int QUORAD_UDP_TIMEOUT = 15;
inline constexpr int QUORAD_WATCH_DEATH_TIMEOUT = 600;

}  // namespace zorv::defaults
