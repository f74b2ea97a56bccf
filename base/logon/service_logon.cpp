#include "base/logon/service_logon.h"

#include "base/directory/foreign_objects.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/gss/spnego.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/user_names.h"
#include "base/logon/outcome.h"
#include "base/system/host_names.h"
#include "base/tickets/host_key_change.h"
#include "base/users/find.h"
#include "base/users/membership_state.h"

namespace zorv {

namespace {

LogCategory logger(LOGON_LOG);

std::optional<PacInfo> decodeValidation(std::string_view validation) {
    try {
        if (!validation.empty()) return PacParser::parseValidationInfo(validation);
    } catch (const BadDataException& e) {
        LOG(logger, DEBUG, "Failed to decode NTLM PAC: %s", e.what());
    }
    return std::nullopt;
}

// Whether a KDC knows the user as `principal`. A placeholder is found under no other name.
bool isPrincipalOf(const ADObject& user, const std::string& principal) {
    if (isPlaceholder(user) || equalNoCase(principal, getWinKerberosName(user)) ||
        equalNoCase(principal, user.getString(PN::AD_USERPRINCIPALNAME)))
        return true;
    return user.attributeExists(PN::AD_ALTSECURITYIDENTITIES) &&
           listContains(user[PN::AD_ALTSECURITYIDENTITIES].getValues(), "kerberos:" + principal,
                        Case::ignored);
}

}  // namespace

KerberosUser getKerberosUser(std::string_view token, const std::string& service) {
    LOG(logger, DEBUG, "Getting user (kerberos)");
    const KerberosContext context = cloneAgentContext();
    const KerberosPrincipal server = parsePrincipal(
        context, escapePrincipalComponent(service) + "/" + joinedHostName(), joinedDomainName());
    const auto request = spnegoUnWrap(token, MECHS_KERBEROS);
    const AcceptedApRequest accepted = decryptWithHostKeys(
        [&] { return acceptApRequest(context, request, server, openKeysOf(context, server)); });
    LOG(logger, DEBUG, "Kerberos says OK");

    const krb5_enc_tkt_part& ticket = *accepted.ticket->enc_part2;
    const std::string client = unparsePrincipal(context, ticket.client);
    ADObject user = findUserByADName(client, defaultOps, ForeignUser::create);
    if (!isUsable(user)) return {user, accepted.reply};

    // The look-up also takes the client's name for somebody else's display name or cn. The SID in
    // the PAC shows that, but a client can ask for tickets without a PAC.
    const PacResult pac = applyLogonPac(context, user, *accepted.ticket, ticket.times.endtime);
    if (pac == PacResult::otherAccount) expireCachedCopy(user);
    if (pac == PacResult::otherAccount ||
        (pac == PacResult::none && !isPrincipalOf(user, client))) {
        LOG(logger, WARN, "The ticket of %s is not accepted for %s", client.c_str(),
            user.dn().c_str());
        user = nullptr;
    }
    return {user, accepted.reply};
}

ADObject getNTLMUser(const std::string& name, const std::string& domain,
                     std::string_view validation) {
    // The user is never looked up by Unix name: the controller has verified an account name.
    const std::string qualified = resolveNtlmName(name, domain);
    const ADObject user = findUserByADName(qualified, defaultOps, ForeignUser::create);
    const std::optional<PacInfo> info = decodeValidation(validation);
    const bool isOther = isUsable(user) && info && !isPacOf(user, *info);
    if (isOther) expireCachedCopy(user);
    if (!isUsable(user) || isOther)
        throw BaseException(
            VS("Unable to get AD object for NTLM user=%s domain=%s", name.c_str(), domain.c_str()),
            result::NOT_FOUND);
    LOG(logger, DEBUG, "Found NTLM user %s in AD as %s", qualified.c_str(), user.dn().c_str());
    if (info)
        updateUserFromPAC(user, *info,
                          {.updateGroups = usePacForMembership(user),
                           .PACTktExpTimeOp = TicketExpiryOp::OP_DELETE},
                          PacStore::anew, defaultOps);
    return user;
}

}  // namespace zorv
