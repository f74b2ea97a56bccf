#include "base/tickets/saved_ticket.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/salt.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

std::string saltOf(const ADObject& user) {
    const std::string saved = user.getString(PN::ZORV_USERSALT);
    if (saved.empty()) return calculateSalt(user);
    LOG(logger, DEBUG, "Got saved salt: %s", saved.c_str());
    return saved;
}

krb5_error_code tryToDecrypt(krb5_context context, const krb5_enc_data& sealed,
                             const krb5_keyblock& key) {
    Shredder clear(sealed.ciphertext.length, '\0');
    krb5_data out = dataOf(clear);
    return krb5_c_decrypt(context, &key, KRB5_KEYUSAGE_KDC_REP_TICKET, nullptr, &sealed, &out);
}

}  // namespace

void validateUserServiceTicket(krb5_context context, const std::string& userName,
                               std::string_view password, const ADObject& user) {
    const std::string saved = user.getString(PN::ZORV_USERSERVICETICKET);
    if (saved.empty())
        throw BaseException(
            VS("No cached user service ticket was found for '%s'", userName.c_str()),
            result::SERVICE_TICKET_NOT_CACHED);
    const krb5_data encoded = dataOf(saved);
    KerberosTicket ticket(context);
    checkKerberos(krb5_decode_ticket(&encoded, ticket.out()), "krb5_decode_ticket");

    const KerberosKeyblock key =
        deriveKey(context, ticket->enc_part.enctype, password, saltOf(user));
    const krb5_error_code code = tryToDecrypt(context, ticket->enc_part, *key);
    if (code == KRB5KRB_AP_ERR_BAD_INTEGRITY) {
        LOG(logger, DEBUG, "Unable to decode saved service ticket for user");
        throw BaseException("Password does not match cached password", result::INVALID_PASSWORD);
    }
    checkKerberos(code, "decrypt_tkt_part");
    LOG(logger, DEBUG, "Successfully decoded saved service ticket for user");
}

}  // namespace zorv
