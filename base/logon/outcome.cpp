#include "base/logon/outcome.h"

#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/foreign_objects.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/feature.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/handles.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/membership_state.h"
#include "safe/clock.h"

namespace zorv {

void checkKdcAvailable(krb5_error_code code) {
    if (code == KRB5_KDC_UNREACH || code == KRB5_REALM_CANT_RESOLVE ||
        code == KRB5KDC_ERR_SVC_UNAVAILABLE)
        throw BaseException(KerbMessage(code, "KDC unavailable"), result::NETWORK_ERROR);
}

PacResult applyLogonPac(krb5_context context, const ADObject& user, const krb5_ticket& ticket,
                        krb5_timestamp ticketEnd) {
    const PacUpdateOptions options{
        .updateGroups = usePacForMembership(user),
        .PACTktExpTimeOp = msPamPrivEscalationFeatureEnabled() ? TicketExpiryOp::OP_UPDATE
                                                               : TicketExpiryOp::OP_DELETE,
        // The library's timestamps are unsigned, so that they last until 2106.
        .tktExpTime = static_cast<uint32_t>(ticketEnd)};
    return parsePACInfo(context, user, ticket, options, defaultOps);
}

void expireCachedCopy(const ADObject& user) {
    if (isPlaceholder(user)) return;
    expireNoLaterThan(user, wallSeconds());
    dcCache().storeUpdateAttrs(user, {PN::ZORV_OBJECTEXPIRETIME}, ZorvCache::Indexes::keep);
}

ADObject readUserAnew(const ADObject& user) {
    // A placeholder stands for a user whose directory this host can't read.
    if (DN::isFakeObjDN(user.dn())) return user;
    // The search is by GUID, since an account that is disabled is often moved too.
    const ADObject account = find(user.toString(), *getUserAttributes(), CacheOps::store);
    if (!isUsable(account)) return user;
    if (cacheKey(user) == user.guid()) return account;
    // That was the account's main Unix identity. Only a zone knows the further ones, which may all
    // have the same uid.
    const ADObject identity = findUserByUnixName(getUnixName(user), CacheOps::store);
    return isUsable(identity) && cacheKey(identity) == cacheKey(user) ? identity : user;
}

}  // namespace zorv
