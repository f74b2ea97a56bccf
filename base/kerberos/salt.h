// The salt that goes into the keys made from a password.
#pragma once

#include <krb5.h>

#include <string>

#include "base/object/object.h"

namespace zorv {

struct SaltAnswer {
    // 0, or the Kerberos library's code. All else is empty then.
    krb5_error_code code = 0;
    std::string salt{};
    // The one of the principal's keys that the controller prefers.
    krb5_enctype enctype = ENCTYPE_NULL;
};
// Asks a controller about the principal's AES keys.
SaltAnswer GetSaltFromKDC(krb5_context context, krb5_principal principal);

// The same, and calculates the salt when no controller tells it. Empty when that isn't possible
// either, or when the configuration says not to ask.
std::string getSalt(krb5_context context, krb5_principal principal);

// The salt of a computer by the rules of the directory.
std::string computerSalt(const std::string& realm, const std::string& name);
// The salt of a user or a computer by the rules of the directory; empty when they don't tell.
std::string calculateSalt(const ADObject& object);
// The same by name; also empty when nobody can look the user up. Throws BaseException NOT_FOUND
// when there is no such user.
std::string calculateSaltForPrincipal(const std::string& principal);

}  // namespace zorv
