// Changing and resetting passwords with the Kerberos kpasswd protocol.
#pragma once

#include <krb5.h>

#include <string_view>

#include "base/kerberos/context.h"

namespace zorv {

// Changes the password of the client of `creds`, which must be a fresh ticket for "kadmin/changepw"
// obtained with the old password or key. Throws BaseException PASSWORD_POLICY_NOT_MATCHED when the
// new password breaks the domain's policy, and PASSWORD_CHANGE_REJECTED when the password contains
// a zero byte or the reply fails its integrity check. Other failures throw KerberosException, with
// the server's result code if it sent one.
//
// When a controller does not answer, the new password is tried. Only if it is refused does the
// change go to the next controller.
void changeKrb5Password(KerberosContext& context, const krb5_creds& creds,
                        std::string_view newPassword);

// Resets the password of `user` with the administrator's TGT in `adminCache`. Throws like
// `changeKrb5Password`.
void setKrb5Password(krb5_context context, krb5_ccache adminCache, krb5_principal user,
                     std::string_view newPassword);

}  // namespace zorv
