// Decides whether a certificate may be trusted, by its chain, its issuer's revocation lists and the
// host's revocation policy. The authorities and the lists lie in folders that `openssl rehash` has
// prepared, and are read anew for each check.
#pragma once

#include <string>
#include <vector>

#include "cardrig/certificate.h"

namespace smartcard {

inline constexpr char CA_DIRECTORY[] = "/etc/pam_pkcs11/cacerts";
inline constexpr char CRL_DIRECTORY[] = "/etc/pam_pkcs11/crls";

struct Verdict {
    bool isValid = false;
    // What is wrong. A certificate that is valid under a lenient policy may have a reason too.
    std::string reason;
};

struct ChainCheck : Verdict {
    // The chain from the certificate's issuer upwards, as far as it was found.
    std::vector<Certificate> issuers{};
};

// Verifies the certificate's chain against CA_DIRECTORY. A check that could not be made counts as
// failed.
ChainCheck verify_certificate_trust(const Certificate& certificate);

enum class Revocation {
    notRevoked,  // a current full list of the issuer doesn't have the certificate
    revoked,     // a list that the issuer has signed has it, even if the list has expired
    unknown,     // no usable list of the issuer was found
};
// Reads the lists of the certificate's issuer in CA_DIRECTORY and CRL_DIRECTORY, as PEM or DER.
// Throws when one is there but can't be read, unless the user has no right to.
Revocation checkRevocation(const Certificate& certificate);

// Returns the group policy value "CRLStyle", or an empty string when it is not set. This function
// and the next two throw SystemException when the policy can't be read.
std::string getRevocationGPValue();

// Checks the certificate's chain. When "CRLStyle" is set to anything but "None" or "BestAttempt",
// the certificate must also be known not to be revoked.
Verdict validate(const Certificate& certificate);

// Checks revocation for an offline logon: a revoked certificate is accepted only when "CRLStyle" is
// "None". A check that fails refuses unless it is "BestAttempt", and always when it fails for lack
// of memory or descriptors. The verdict has a reason also when it accepts.
Verdict checkRevokedCert(const Certificate& certificate);

}  // namespace smartcard
