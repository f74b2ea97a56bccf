// The profile (configuration) that the Kerberos library sees. The KDC addresses and some library
// defaults come from the agent and take precedence. Everything else comes from krb5.conf.
#pragma once

#include <profile.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace zorv {

struct ProfileRelease {
    void operator()(profile_t profile) const { profile_release(profile); }
};
using ProfilePtr = std::unique_ptr<_profile_t, ProfileRelease>;

// While this object lives, the calling thread's contexts see the given relations in every section
// and realm, whatever krb5.conf says. A relation without values appears as not set.
class ScopedRelations final {
public:
    using Relations = std::map<std::string, std::vector<std::string>>;

    explicit ScopedRelations(Relations relations);
    ~ScopedRelations();
    ScopedRelations(const ScopedRelations&) = delete;
    ScopedRelations& operator=(const ScopedRelations&) = delete;

private:
    const Relations m_relations;
    const Relations* const m_before;
};

// Returns the path of krb5.conf: `quorad.krb5.conf.file`, by default "/etc/krb5.conf".
std::string krb5ConfPath();

// Return the values of "udp_preference_limit" and "allow_weak_crypto" in [libdefaults], as the
// agent configuration sets them.
std::string udpPreferenceLimit();
std::string allowWeakCrypto();

// GSS-API makes library contexts of its own, which a malformed krb5.conf keeps from working. When
// krb5.conf or a file that it includes is malformed, this makes the whole process do without them,
// through the variable KRB5_CONFIG. So call it when a program starts, before there are threads.
void avoidMalformedKrb5Conf();

// Creates the profile for a new context. krb5.conf may be missing; a malformed file is renamed to
// "krb5.conf.bad" and ignored. Throws KerberosException.
ProfilePtr makeProfile();

}  // namespace zorv
