// Changing a password at a controller.
#pragma once

#include <krb5.h>

#include <string_view>

namespace zorv {

// Of whom the ticket belongs to; it must be one for "kadmin/changepw" that was just obtained with
// the old password or key. Throws BaseException PASSWORD_POLICY_NOT_MATCHED when the new password
// breaks the domain's policy and PASSWORD_CHANGE_REJECTED when the exchange was tampered with, else
// KerberosException, with the controller's result code when it gave one.
void changeKrb5Password(krb5_context context, const krb5_creds& creds,
                        std::string_view newPassword);

// Resets the password of `user` with the TGT of an administrator. Throws as above.
void setKrb5Password(krb5_context context, krb5_ccache adminCache, krb5_principal user,
                     std::string_view newPassword);

}  // namespace zorv
