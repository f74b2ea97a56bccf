// The salt that goes into the keys made from a password.
#pragma once

#include <krb5.h>

#include <string>

#include "base/object/object.h"

namespace zorv {

// Asks a controller for the salt of the principal's AES keys; it stays empty when there is none.
// Returns the library's code.
krb5_error_code GetSaltFromKDC(krb5_context context, krb5_const_principal principal,
                               std::string& salt);

// The same, and calculates the salt when the controller doesn't answer. Asks nobody where the
// configuration says so.
krb5_error_code getSalt(krb5_context context, krb5_const_principal principal, std::string& salt);

// The salt of a user or a computer by the rules of the directory; empty when they don't tell.
std::string calculateSalt(const ADObject& object);
// The same by name; also empty when nobody can look the user up. Throws BaseException 1008 when
// there is no such user.
std::string calculateSaltForPrincipal(const std::string& principal);

}  // namespace zorv
