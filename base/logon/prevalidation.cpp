#include "base/logon/prevalidation.h"

#include "base/cache/marker_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/machine_ticket.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/salt.h"
#include "base/kerberos/user_names.h"
#include "base/logon/allowed_users.h"
#include "base/tickets/saved_ticket.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr char MARKER_KEY[] = "Last_preval_user_list";

Guid markerGuid() {
    return MarkerObjectHelper::instance().getMarkerGuid(MARKER_KEY,
                                                        MarkerObjectHelper::Create::yes);
}

std::set<Guid> loadLastUsers() {
    std::set<Guid> users;
    if (const ADObject marker = dcCache().fetch(markerGuid()); !marker.isNull())
        for (const std::string& text : marker[PN::ZORV_LASTPREVALUSERS])
            users.insert(Guid::fromString(text));
    return users;
}

// Stores the marker also when the list is unchanged. An old marker would be swept out of the cache,
// and the tickets of its users would then never be dropped.
void saveLastUsers(const std::set<Guid>& users) {
    std::vector<std::string> texts;
    for (const Guid& user : users) texts.push_back(user.toString());
    LOG(logger, TRACE, "save new preval list: %s", joinComma(texts).c_str());
    const ADObject marker = dcBinding()->markerObject(markerGuid(), "SearchMark", MARKER_KEY);
    marker[PN::ZORV_LASTPREVALUSERS] = std::move(texts);
    dcCache().store(marker);
}

void dropTicketsOfFormerUsers(const std::set<Guid>& last, const std::set<Guid>& now) {
    int cleaned = 0;
    for (const Guid& guid : last) {
        const ADObject user = now.contains(guid) ? nullptr : dcCache().fetch(guid);
        if (user.isNull() || !user.hasValue(PN::ZORV_USERSERVICETICKET)) continue;
        LOG(logger, DEBUG, "clean up preval ticket for user %s GUID %s",
            user.getString(PN::ZORV_UNIXNAME).c_str(), guid.toString().c_str());
        dropUserServiceTicket(user);
        ++cleaned;
    }
    if (cleaned) LOG(logger, DEBUG, "cleaned up preval tickets for %d users", cleaned);
}

// The service principal of the user's ticket, such as "preval/ann@CORP.TEST".
std::string servicePrincipalOf(ADObject user) {
    return Props().getProperty(PN::QUORAD_PREVALIDATE_SERVICE, "preval") + "/" +
           getKerberosName({}, user);
}

// Whether the service principal name belongs to the user's own account. The KDC makes the ticket
// with the key of the account that has the name, so another account's password would open it.
bool ownsServicePrincipal(const ADObject& user) {
    const std::string principal = servicePrincipalOf(user);
    return user.attributeExists(PN::AD_SERVICEPRINCIPALNAME) &&
           listContains(user[PN::AD_SERVICEPRINCIPALNAME].getValues(),
                        principal.substr(0, principal.rfind('@')), Case::ignored);
}

struct ServiceTicket {
    std::string encoded;
    std::string keyHash;
};

ServiceTicket requestTicket(ADObject user) {
    const std::string name = getKerberosName({}, user);
    const std::string spn = servicePrincipalOf(user);
    const JoinedDomainPtr joined = requireJoinedDomain();
    const KerberosContext context = cloneAgentContext();
    if (!hasValidTgt(context, joined->ccacheName)) getInitCreds({.force = true});

    const KerberosCCacheHolder cache = resolveCCache(context, joined->ccacheName);
    const KerberosPrincipal client = parsePrincipal(context, joined->principal);
    const KerberosPrincipal server = parsePrincipal(context, spn);
    krb5_creds request{};
    request.client = client;
    request.server = server;
    krb5_creds* ticket = nullptr;
    krb5_error_code code = KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN;
    if (ownsServicePrincipal(user))
        code = withKdcFailover([&] {
            return krb5_get_credentials(context, KRB5_GC_NO_STORE, cache, &request, &ticket);
        });
    if (code == KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN)
        throw NotFoundException(
            VS("Unable to get a service ticket for prevalidated user '%s' using SPN '%s'.  Check "
               "that the user has the required SPN registered.  Off-line prevalidation will be "
               "disabled for this user",
               name.c_str(), spn.c_str()),
            0);
    checkKerberos(code, "get credentials");
    LOG(logger, DEBUG, "Successfully got user service ticket for '%s'", name.c_str());
    const KerberosCreds creds = takeCreds(context, ticket);
    return {std::string(textOf(creds->ticket)), sessionKeyHash(*creds)};
}

void saveTicket(const ADObject& user) {
    const std::string upn = user.getString(PN::AD_USERPRINCIPALNAME);
    const std::string usn = user.getString(PN::AD_USNCHANGED);
    if (!usn.empty() && usn == user.getString(PN::ZORV_TICKETUSN) && ownsServicePrincipal(user)) {
        LOG(logger, DEBUG,
            "Skipping updating service ticket for '%s' because the user's USN hasn't changed.",
            upn.c_str());
        return;
    }
    LOG(logger, DEBUG, "Updating user service ticket for user '%s'", upn.c_str());
    try {
        const ServiceTicket ticket = requestTicket(user);
        user[PN::ZORV_USERSERVICETICKET] = ticket.encoded;
        user[TICKET_KEY_HASH_ATTRIBUTE] = ticket.keyHash;
    } catch (const NotFoundException&) {
        // No later pass would replace the old ticket, so it would accept a former password for
        // ever.
        dropUserServiceTicket(user);
        throw;
    }
    user[PN::ZORV_USERSALT] = getUserKDCSalt(user);
    user[PN::ZORV_TICKETUSN] = usn;
    std::vector<std::string> saved(std::begin(SAVED_TICKET), std::end(SAVED_TICKET));
    saved.emplace_back(PN::ZORV_USERSALT);
    dcCache().storeUpdateAttrs(user, saved, ZorvCache::Indexes::keep);
    LOG(logger, DEBUG, "Updated user service ticket for user '%s'", upn.c_str());
}

// Finds a user of the lists. A placeholder exists only in the cache, so it is not looked up.
ADObject findListedUser(const Guid& guid) {
    const ADObject cached = dcCache().fetch(guid);
    if (isUsable(cached) && cached.hasValue(PN::ZORV_FAKEOBJECT)) return cached;
    return find(guid, *getUserAttributes(), refreshOps);
}

void updateTicketOf(const Guid& guid) {
    std::string name = guid.toDN();
    try {
        const ADObject user = findListedUser(guid);
        if (!isUsable(user)) return;
        name = user.dn();
        saveTicket(user);
    } catch (const std::exception& e) {
        LOG(logger, WARN, "Unable to cache prevalidation service ticket for user '%s': %s",
            name.c_str(), e.what());
    }
}

}  // namespace

void updateUserServiceTickets() {
    LOG(logger, DEBUG, "Caching prevalidation user service tickets");
    const std::set<Guid> last = loadLastUsers();
    const std::set<Guid> users =
        getAllowedUsers({PN::QUORAD_PREVALIDATE_ALLOW_USERS, PN::QUORAD_PREVALIDATE_ALLOW_GROUPS},
                        {PN::QUORAD_PREVALIDATE_DENY_USERS, PN::QUORAD_PREVALIDATE_DENY_GROUPS},
                        last, "cache prevalidation service ticket");
    dropTicketsOfFormerUsers(last, users);
    saveLastUsers(users);
    if (users.empty()) LOG(logger, DEBUG, "No users specified for prevalidation.");
    for (const Guid& user : users) {
        if (isShuttingDown()) break;
        updateTicketOf(user);
    }
    dcCache().sync();
}

std::string getUserServiceTicket(ADObject user) { return requestTicket(user).encoded; }

std::string getUserKDCSalt(ADObject user) {
    const std::string name = getKerberosName({}, user);
    const KerberosContext context = cloneAgentContext();
    const SaltAnswer answer = GetSaltFromKDC(context, parsePrincipal(context, name));
    if (answer.code)
        LOG(logger, DEBUG, "%s", KerbMessage(answer.code, "Failed to get salt from KDC").c_str());
    else
        LOG(logger, DEBUG, "ADAgent get salt from KDC for user %s: %s", name.c_str(),
            answer.salt.c_str());
    return answer.salt;
}

void dropUserServiceTicket(const ADObject& user) {
    eraseAttrs(user, SAVED_TICKET);
    dcCache().storeUpdateAttrs(user, {std::begin(SAVED_TICKET), std::end(SAVED_TICKET)},
                               ZorvCache::Indexes::keep);
}

}  // namespace zorv
