// The configuration that the Kerberos library reads. What the agent decides comes first: where the
// controllers are, and some defaults. All else is in krb5.conf.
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

// While this lives, the calling thread's contexts see these relations in [libdefaults] and in every
// realm, whatever krb5.conf says. A relation without values is hidden.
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

// The host's krb5.conf.
std::string krb5ConfPath();

// What the agent configuration says for [libdefaults].
std::string udpPreferenceLimit();
std::string allowWeakCrypto();

// Works without krb5.conf. A malformed one is moved aside. Throws KerberosException.
ProfilePtr makeProfile();

}  // namespace zorv
