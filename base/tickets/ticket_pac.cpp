#include "base/tickets/ticket_pac.h"

#include <algorithm>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/kerberos/keytab.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

// Controllers put the PAC first. The limit keeps a ticket with many forged elements from costing
// much time.
constexpr size_t MAX_ELEMENTS = 10;

using Keys = std::vector<KerberosKeytabEntry>;

// The keys with which the ticket may have been encrypted, the newest first.
Keys keysFor(krb5_context context, const krb5_ticket& ticket) {
    Keys entries = readKeytab(context, openKeytab(context));
    std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
        return entry->key.enctype != ticket.enc_part.enctype;
    });
    std::ranges::reverse(entries);
    return entries;
}

void verify(krb5_context context, std::string_view bytes, const krb5_enc_tkt_part& ticket,
            const Keys& keys) {
    KerberosHandle<krb5_pac, krb5_pac_free> pac(context);
    checkKerberos(krb5_pac_parse(context, bytes.data(), bytes.size(), pac.out()), "parse PAC");
    krb5_error_code code = KRB5_KT_NOTFOUND;
    for (const KerberosKeytabEntry& entry : keys) {
        code = krb5_pac_verify(context, pac, 0, nullptr, &entry->key, nullptr);
        if (!code) break;
    }
    checkKerberos(code, "verify PAC signature");
    checkKerberos(
        krb5_pac_verify(context, pac, ticket.times.authtime, ticket.client, nullptr, nullptr),
        "verify PAC client");
}

}  // namespace

std::optional<PacInfo> verifiedPac(krb5_context context, const krb5_ticket& ticket) {
    if (!ticket.enc_part2 || !ticket.enc_part2->authorization_data) return std::nullopt;
    const Keys keys = keysFor(context, ticket);
    krb5_authdata* const* elements = ticket.enc_part2->authorization_data;
    for (size_t i = 0; i < MAX_ELEMENTS && elements[i]; ++i) {
        if (elements[i]->ad_type != KRB5_AUTHDATA_IF_RELEVANT) continue;
        try {
            const std::string_view pac = PacParser::findPac(
                {reinterpret_cast<const char*>(elements[i]->contents), elements[i]->length});
            verify(context, pac, *ticket.enc_part2, keys);
            return PacParser::parsePac(pac);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Failed to decode or update user from PAC[%zu]: %s(rc=%d)", i,
                e.what(), e.rc());
        }
    }
    return std::nullopt;
}

}  // namespace zorv
