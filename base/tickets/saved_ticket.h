// The check of a password without a controller, against the service ticket that prevalidation has
// saved on the user's object. That ticket is encrypted with the key of the user's password.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/foundation/config_keys.h"
#include "base/object/object.h"

namespace zorv {

// The attribute that holds the `sessionKeyHash` of the saved ticket. A KDC's reply protects the
// session key but not the ticket, so without it an attacker on the network could have a ticket
// saved that is encrypted with a password of the attacker's choice.
inline constexpr char TICKET_KEY_HASH_ATTRIBUTE[] = "_ticketKeyHash";

// What a cached user has for logons offline, and no read of the directory brings again: the hash
// that the daemon keeps, and the saved ticket. The first attribute of each list changes whenever
// the others do.
constexpr std::string_view PASSWORD_VERIFIER[] = {PN::ZORV_PASSWORDHASH, PN::ZORV_PASSWORDSALT,
                                                  PN::ZORV_HASHTIMESTAMP};
constexpr std::string_view SAVED_TICKET[] = {PN::ZORV_USERSERVICETICKET, TICKET_KEY_HASH_ATTRIBUTE,
                                             PN::ZORV_TICKETUSN};

// The SHA-256 of the session key in `creds`, in hex.
std::string sessionKeyHash(const krb5_creds& creds);

// Returns when `password` is the user's. Throws BaseException INVALID_PASSWORD when it is not or
// the ticket has another session key than the KDC sent, BaseException SERVICE_TICKET_NOT_CACHED
// when the user has no saved ticket, and KerberosException when the ticket is damaged. `userName`
// is only used in messages.
void validateUserServiceTicket(krb5_context context, const std::string& userName,
                               std::string_view password, const ADObject& user);

}  // namespace zorv
