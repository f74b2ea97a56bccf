// The configuration that the Kerberos library reads. What the agent decides comes first: where the
// controllers are, and some defaults. All else is in krb5.conf.
#pragma once

#include <profile.h>

#include <memory>
#include <string>

namespace zorv {

struct ProfileRelease {
    void operator()(profile_t profile) const { profile_release(profile); }
};
using ProfilePtr = std::unique_ptr<_profile_t, ProfileRelease>;

// The host's krb5.conf.
std::string krb5ConfPath();

// What the agent configuration says for [libdefaults].
std::string udpPreferenceLimit();
std::string allowWeakCrypto();

// Works without krb5.conf. A malformed one is moved aside. Throws KerberosException.
ProfilePtr makeProfile();

}  // namespace zorv
