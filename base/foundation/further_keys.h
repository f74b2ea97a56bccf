// Keys of the configuration that config_keys.h lacks, named by the same rule.
#pragma once

namespace zorv::PN {

inline constexpr char AUDITTRAIL[] = "audittrail";
inline constexpr char AUTO_SCHEMA_SEPARATOR[] = "auto.schema.separator";
inline constexpr char DNS_DC_[] = "dns.dc.";
inline constexpr char DNS_GC_[] = "dns.gc.";
inline constexpr char KSET_[] = "kset.";
inline constexpr char QUORAD_AUTOEDIT_NSCD[] = "quorad.autoedit.nscd";
inline constexpr char QUORAD_AUTOEDIT_NSS[] = "quorad.autoedit.nss";
inline constexpr char QUORAD_AUTOEDIT_NSS_XMAPS[] = "quorad.autoedit.nss.xmaps";
inline constexpr char QUORAD_AUTOEDIT_PAM[] = "quorad.autoedit.pam";
inline constexpr char QUORAD_AUTOEDIT_SLAPD[] = "quorad.autoedit.slapd";
inline constexpr char QUORAD_CACHE_EXPIRES_GROUP_MEMBERSHIP[] =
    "quorad.cache.expires.group.membership";
inline constexpr char QUORAD_CACHE_EXPIRES_USER_MEMBERSHIP[] =
    "quorad.cache.expires.user.membership";
inline constexpr char QUORAD_CACHE_GROUP_MEMBERSHIP_VISIBLE_CHECK[] =
    "quorad.cache.group.membership.visible.check";
inline constexpr char QUORAD_DNS_CACHE_TIMEOUT[] = "quorad.dns.cache.timeout";
inline constexpr char QUORAD_ITERATION_POPULATION_TUNE_OPTION[] =
    "quorad.iteration.population.tune.option";
inline constexpr char QUORAD_LDAP_TIMEOUT_SEARCH[] = "quorad.ldap.timeout.search";
inline constexpr char QUORAD_VALIDATE_KDC[] = "quorad.validate.kdc";

}  // namespace zorv::PN
