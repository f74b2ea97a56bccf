#include "base/tickets/saved_ticket.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/der.h"
#include "base/kerberos/digests.h"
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

std::string hashOfKey(std::string_view key) { return toHex(sha256Hash(key)); }

// The session key in a decrypted ticket (EncTicketPart of RFC 4120).
std::string_view sessionKeyIn(std::string_view encTicketPart) {
    constexpr char FAILURE[] = "The saved service ticket has no session key";
    der::Reader ticket = der::Reader(encTicketPart)
                             .enter(der::application(3), FAILURE)
                             .enter(der::SEQUENCE, FAILURE);
    ticket.require(der::field(0), FAILURE);  // flags
    der::Reader key = ticket.enter(der::field(1), FAILURE).enter(der::SEQUENCE, FAILURE);
    key.require(der::field(0), FAILURE);  // keytype
    return key.enter(der::field(1), FAILURE).require(der::OCTET_STRING, FAILURE);
}

// A ticket that was saved without the hash is taken as it is.
void checkSessionKey(std::string_view encTicketPart, const ADObject& user) {
    const std::string expected = user.getString(TICKET_KEY_HASH_ATTRIBUTE);
    if (!expected.empty() && expected != hashOfKey(sessionKeyIn(encTicketPart)))
        throw BaseException("The cached service ticket is not the one that the KDC issued",
                            result::INVALID_PASSWORD);
}

}  // namespace

std::string sessionKeyHash(const krb5_creds& creds) { return hashOfKey(bytesOf(creds.keyblock)); }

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
    Shredder buffer(ticket->enc_part.ciphertext.length, '\0');
    krb5_data clear = dataOf(buffer);
    const krb5_error_code code = krb5_c_decrypt(context, &*key, KRB5_KEYUSAGE_KDC_REP_TICKET,
                                                nullptr, &ticket->enc_part, &clear);
    if (code == KRB5KRB_AP_ERR_BAD_INTEGRITY) {
        LOG(logger, DEBUG, "Unable to decode saved service ticket for user");
        throw BaseException("Password does not match cached password", result::INVALID_PASSWORD);
    }
    checkKerberos(code, "decrypt_tkt_part");
    checkSessionKey(textOf(clear), user);
    LOG(logger, DEBUG, "Successfully decoded saved service ticket for user");
}

}  // namespace zorv
