#include "base/membership/pac_groups.h"

#include <map>
#include <mutex>

#include "base/cache/object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/sid_domains.h"
#include "base/domains/agent_context.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/user_names.h"
#include "base/ldap/errors.h"
#include "base/membership/apply_pac.h"
#include "base/object/unix_id.h"
#include "base/system/active_users.h"
#include "base/tickets/s4u.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user.groups");

bool applyPacOfNewTgt(const ADObject& user, const std::string& principal, CacheOps ops) {
    KerberosContext context = cloneAgentContext();
    // The agent's way to replace an expired TGT, its keytab, is of no use for a user's.
    context.setGicCallback({});
    const Logon logon = getKrb5CredsWithUserAuthInfo(context, principal);
    if (logon.code == KRB5KDC_ERR_PREAUTH_FAILED)
        LOG(logger, DEBUG, "Preauth failure when using saved auth info to get TGT for user %s.",
            principal.c_str());
    if (logon.code) return false;

    const KerberosTicket ticket = verifyCredentials(context, *logon.creds, principal);
    if (!ticket) {
        LOG(logger, DEBUG, "VerifyCredential success, but no ticket available parsing PAC info.");
        return false;
    }
    const PacUpdateOptions options{.updateGroups = true,
                                   .PACTktExpTimeOp = TicketExpiryOp::OP_UPDATE,
                                   .tktExpTime = toUnixTime(logon.creds->times.endtime)};
    return parsePACInfo(context, user, *ticket, options, ops) == PacResult::applied;
}

TgtGroups groupsOfEarlierTgt(const ADObject& user) {
    if (ObjectHelper::mustRefreshBasedOnTime(user.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0)))
        return TgtGroups::none;
    const time_t now = wallSeconds();
    if (user.hasValue(PN::ZORV_MSPAMTGTEXPIRETIME)) {
        const time_t end = user.getUnixTime(PN::ZORV_MSPAMTGTEXPIRETIME, 0);
        if (now >= end) return TgtGroups::none;
        LOG(logger, DEBUG, "MS PAM membership in cache not yet expired (%ld < %ld), use it!", now,
            end);
        return TgtGroups::stillValid;
    }
    const time_t end = user.getUnixTime(PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME, 0);
    if (now >= end || !user.hasValue(PN::ZORV_GROUPSIDLISTPKINIT)) return TgtGroups::none;
    user[PN::ZORV_GROUPSIDLIST] = user[PN::ZORV_GROUPSIDLISTPKINIT].getValues();
    LOG(logger, DEBUG, "PAC group list from user supplied TGT not yet expired(%ld < %ld), use it!",
        now, end);
    return TgtGroups::fromPkinit;
}

TgtGroups groupsOfActiveUser(const ADObject& user, const std::string& principal, CacheOps ops) {
    if (!msPamPrivEscalationFeatureEnabled()) return groupsOfEarlierTgt(user);
    LOG(logger, DEBUG,
        "User '%s' is currently logon or has running process associated with the user, fetching "
        "user's PAC from TGT.",
        user.getString(PN::ZORV_UNIXNAME).c_str());
    try {
        if (applyPacOfNewTgt(user, principal, ops)) return TgtGroups::fetched;
    } catch (const ZORVException& e) {
        if (e.rc() == KRB5KRB_AP_ERR_TKT_EXPIRED) {
            LOG(logger, INFO,
                "Requested TGT for user %s has very short lifetime, and expired immediate while "
                "verify credential. Skip using PAC from TGT.",
                principal.c_str());
            return TgtGroups::none;
        }
    }
    return groupsOfEarlierTgt(user);
}

// Tested first because finding out whether a user is active means reading all of /proc.
bool mayHaveTgtGroups(const ADObject& user) {
    return msPamPrivEscalationFeatureEnabled() || user.hasValue(PN::ZORV_MSPAMTGTEXPIRETIME) ||
           user.hasValue(PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME);
}

// Domains whose KDC has not answered lately, although their LDAP server may. A silent KDC costs
// half a minute, which the groups of each user would cost each hour.
class SilentDomains final {
public:
    void add(const std::string& domain) {
        const std::lock_guard hold(m_mutex);
        m_since[domain] = monotonicNow();
    }
    bool contains(const std::string& domain) const {
        constexpr std::chrono::minutes REST(5);
        const std::lock_guard hold(m_mutex);
        const auto found = m_since.find(domain);
        // Tests set the clock back.
        return found != m_since.end() && abs(monotonicNow() - found->second) < REST;
    }

private:
    mutable std::mutex m_mutex;
    std::map<std::string, Clock::Monotonic> m_since;
};

SilentDomains& silentDomains() {
    static auto& domains = *new SilentDomains;
    return domains;
}

}  // namespace

bool isKdcSilent(const std::string& domain) {
    const BindingPtr binding = findBinding(domain);
    return (binding && !binding->isAvailable()) || silentDomains().contains(domain);
}

TgtGroups GetTGTPACGroups(const ADObject& user, CacheOps ops) {
    const std::string name = user.getString(PN::ZORV_UNIXNAME);
    const auto uid = getUnixId(user, PN::ZORV_UID);
    if (name.empty() || !uid || !mayHaveTgtGroups(user) ||
        inNtlmAuthList(DN::domainFromDN(user.dn())))
        return TgtGroups::none;
    if (!IsActiveUsername(*uid)) {
        LOG(logger, DEBUG,
            "User '%s' is not currently logon or has running process associated with the user; "
            "skip determine group list using PAC from TGT.",
            name.c_str());
        return TgtGroups::none;
    }
    ADObject handle = user;
    const std::string principal = getKerberosName(name, handle);
    const TgtGroups status = groupsOfActiveUser(user, principal, ops);
    LOG(logger, DEBUG, "Fetched user %s(%s) group status :%d", name.c_str(), principal.c_str(),
        static_cast<int>(status));
    return status;
}

bool GetS4UGroups(const ADObject& user, CacheOps ops) {
    if (!Props().getBool(PN::QUORAD_USE_S4U, true) || user.category() == AD_COMPUTER_CATEGORY)
        return false;
    const std::string domain = DN::domainFromDN(user.dn());
    try {
        if (isOutBoundTrust(user, true)) {
            LOG(logger, DEBUG, "do not try S4U for user %s from out bound trust domain.",
                user.dn().c_str());
            return false;
        }
        // The search for a KDC of a domain that is down takes seconds, and each user has one.
        if (isKdcSilent(domain)) return false;
        const KerberosContext context = cloneAgentContext();
        const PacUpdateOptions options{.skipValidation = true,
                                       .updateGroups = true,
                                       .PACTktExpTimeOp = TicketExpiryOp::OP_DELETE};
        if (parsePACInfo(context, user, *getS4U2Self(context, user), options, ops) !=
            PacResult::applied)
            return false;
        LOG(logger, DEBUG, "Got groups for %s from S4U PAC", user.dn().c_str());
        return true;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "User %s: Could not get or parse S4U ticket: %s", user.dn().c_str(),
            e.what());
        if (isConnectionFailure(e)) silentDomains().add(domain);
        return false;
    }
}

}  // namespace zorv
