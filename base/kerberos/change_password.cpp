#include "base/kerberos/change_password.h"

#include <utility>

#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/handles.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/logon.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.keytab");

// The kpasswd result code for a password that the domain's policy rejects.
constexpr int SOFT_ERROR = 4;

// `send` is a call of the library that takes the password and the places for the three results.
template <class Send>
void sendPassword(krb5_context context, std::string_view newPassword, Send send) {
    // The library would cut the password at the zero byte.
    if (newPassword.find('\0') != newPassword.npos)
        throw BaseException("password change rejected", result::PASSWORD_CHANGE_REJECTED);
    int result = -1;
    KerberosData resultName(context), details(context);
    const krb5_error_code code = withKdcFailover([&] {
        return send(Shredder(newPassword).c_str(), &result, resultName.out(), details.out());
    });
    const std::string name(textOf(*resultName)), text(textOf(*details));
    LOG(logger, DEBUG, "Change password result: return code = %d %s, result code = %d %s", code,
        code ? text.c_str() : "", result, result ? name.c_str() : "");

    if (code == KRB5KRB_AP_ERR_MODIFIED)
        throw BaseException("password change rejected", result::PASSWORD_CHANGE_REJECTED);
    checkKerberos(code, "change password");
    if (result == SOFT_ERROR)
        throw BaseException("password policy not matched", result::PASSWORD_POLICY_NOT_MATCHED);
    if (result) throw KerberosException(text.empty() ? name : name + ": " + text, result);
}

}  // namespace

void changeKrb5Password(KerberosContext& context, const krb5_creds& creds,
                        std::string_view newPassword) {
    bool isRepetition = false;
    sendPassword(context, newPassword, [&](const char* password, int* result, auto... texts) {
        // Perhaps only the answer of the last controller was lost. The next one may have the change
        // by now, and would refuse it as a repetition.
        if (std::exchange(isRepetition, true) &&
            getCredentials(context, creds.client, newPassword).code == 0)
            return *result = 0;
        return krb5_change_password(context, const_cast<krb5_creds*>(&creds), password, result,
                                    texts...);
    });
}

void setKrb5Password(krb5_context context, krb5_ccache adminCache, krb5_principal user,
                     std::string_view newPassword) {
    sendPassword(context, newPassword, [&](const char* password, auto... results) {
        return krb5_set_password_using_ccache(context, adminCache, password, user, results...);
    });
}

}  // namespace zorv
