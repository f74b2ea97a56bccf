#include "base/kerberos/handles.h"

#include "base/foundation/text.h"

namespace zorv {

std::string kerberosErrorText(krb5_error_code code) {
    // Without a context this is the code's own text.
    const char* text = krb5_get_error_message(nullptr, code);
    std::string copy = text;
    krb5_free_error_message(nullptr, text);
    return copy;
}

std::string KerbMessage(krb5_error_code code, std::string_view text) {
    return std::string(text) + ": " + kerberosErrorText(code);
}

void checkKerberos(krb5_error_code code, std::string_view step, const std::source_location& where) {
    if (code)
        throw KerberosException(std::string(step) + ":" + kerberosErrorText(code), code, where);
}

KerberosPrincipal parsePrincipal(krb5_context context, const std::string& name,
                                 const std::string& defaultRealm) {
    KerberosPrincipal principal(context);
    const int flags = defaultRealm.empty() ? 0 : KRB5_PRINCIPAL_PARSE_NO_DEF_REALM;
    checkKerberos(krb5_parse_name_flags(context, name.c_str(), flags, principal.out()),
                  "parse name");
    if (principal->realm.length == 0 && !defaultRealm.empty())
        checkKerberos(krb5_set_principal_realm(context, principal, defaultRealm.c_str()),
                      "set realm");
    return principal;
}

KerberosPrincipal copyPrincipal(krb5_context context, krb5_const_principal principal) {
    KerberosPrincipal copy(context);
    checkKerberos(krb5_copy_principal(context, principal, copy.out()), "krb5_copy_principal");
    return copy;
}

KerberosPrincipal withUpperCaseRealm(krb5_context context, krb5_const_principal principal) {
    KerberosPrincipal copy = copyPrincipal(context, principal);
    checkKerberos(krb5_set_principal_realm(context, copy, upper(textOf(principal->realm)).c_str()),
                  "set realm");
    return copy;
}

std::string unparsePrincipal(krb5_context context, krb5_const_principal principal) {
    char* name = nullptr;
    checkKerberos(krb5_unparse_name(context, principal, &name), "unparse name");
    std::string text = name;
    krb5_free_unparsed_name(context, name);
    return text;
}

KerberosCreds copyKrb5Creds(krb5_context context, const krb5_creds& creds) {
    krb5_creds* copy = nullptr;
    checkKerberos(krb5_copy_creds(context, &creds, &copy), "copy creds failed");
    return takeCreds(context, copy);
}

KerberosCreds takeCreds(krb5_context context, krb5_creds* creds) {
    KerberosCreds taken(context);
    *taken.out() = std::exchange(*creds, krb5_creds{});
    krb5_free_creds(context, creds);
    return taken;
}

}  // namespace zorv
