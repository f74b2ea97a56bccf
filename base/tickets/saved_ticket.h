// The check of a password without a controller, against the service ticket that prevalidation has
// saved on the user's object. That ticket is encrypted with the key of the user's password.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Returns when the password is the user's. Throws BaseException 1030 when it is not, BaseException
// 1033 when the user has no saved ticket, and KerberosException when the ticket is damaged.
// `userName` is for messages.
void validateUserServiceTicket(krb5_context context, const std::string& userName,
                               std::string_view password, const ADObject& user);

}  // namespace zorv
