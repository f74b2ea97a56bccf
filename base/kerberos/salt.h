// The salt that goes into the keys made from a password.
#pragma once

#include <krb5.h>

#include <string>

#include "base/object/object.h"

namespace zorv {

struct SaltAnswer {
    // 0, or the Kerberos library's error code; the other members are then empty.
    krb5_error_code code = 0;
    std::string salt{};
    // The enctype that the KDC prefers among the principal's keys.
    krb5_enctype enctype = ENCTYPE_NULL;
};
// Asks a KDC for the salt of the principal's AES keys.
SaltAnswer GetSaltFromKDC(krb5_context context, krb5_principal principal);

// Returns the salt from the KDC, or calculates it when the request fails. The result is empty when
// neither works, or when `quorad.force.salt.lookup` is false.
std::string getSalt(krb5_context context, krb5_principal principal);

// Returns the salt that Active Directory uses for the computer `name` (without "$").
std::string computerSalt(const std::string& realm, const std::string& name);
// Calculates the salt of a user or computer object by Active Directory's rules. The result is empty
// when the rules don't determine it.
std::string calculateSalt(const ADObject& object);
// Looks the principal up and calculates its salt. The result is also empty when the directory could
// not be asked. Throws BaseException NOT_FOUND when there is no such user.
std::string calculateSaltForPrincipal(const std::string& principal);

}  // namespace zorv
