// Whether a certificate may be trusted: its chain, its issuer's revocation lists, and the host's
// policy on those. Authorities and lists lie in folders that `openssl rehash` has prepared, and are
// read anew for each question.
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
    // From the certificate's issuer upwards, as far as they were found.
    std::vector<Certificate> issuers{};
};

// A check that could not be made counts as failed.
ChainCheck verify_certificate_trust(const Certificate& certificate);

enum class Revocation {
    notRevoked,  // a current list of the issuer doesn't have the certificate
    revoked,     // a list that the issuer has signed has it, even if the list has expired
    unknown,
};
Revocation checkRevocation(const Certificate& certificate);

// The policy value "CRLStyle"; empty when there is none. This function and the next two throw
// SystemException when the policy can't be read.
std::string getRevocationGPValue();

// The chain must hold. With a policy other than none at all, "None" or "BestAttempt", the
// certificate must also be known not to be revoked.
Verdict validate(const Certificate& certificate);

// The decision for a logon without the KDC: only the policy "None" lets a revoked certificate in.
// The reason words the decision either way.
Verdict checkRevokedCert(const Certificate& certificate);

}  // namespace smartcard
