#include "base/membership/apply_pac.h"

#include <cinttypes>

#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/slots.h"
#include "base/directory/thread_work.h"
#include "base/domains/agent_context.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/feature.h"
#include "base/foundation/file_time.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/rpc/netlogon_service.h"
#include "base/smb/nt_status.h"
#include "base/system/windows_errors.h"
#include "base/tickets/s4u.h"
#include "base/tickets/ticket_pac.h"
#include "base/users/account_state.h"
#include "base/users/attributes.h"
#include "base/users/membership_state.h"
#include "base/users/password_times.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");
LogCategory userLogger("base.objecthelper.user");

using Names = std::vector<std::string>;

[[noreturn]] void throwNotValidated() {
    throw BaseException("KDC failed to validate the PAC checksum.", result::PAC_NOT_VALIDATED);
}

// Whether the status is a controller's verdict, rather than the reason why none could be asked.
bool isRefusal(uint32_t status) {
    return status == ntstatus::LOGON_FAILURE || status == ntstatus::INVALID_PARAMETER;
}

uint32_t askController(const PacInfo& pac) {
    try {
        return NetLogonValidatePac(joinedDomainName(), pac.getVerifyPacRequest());
    } catch (const ZORVException& e) {
        return ExceptionToWinCode(e);
    }
}

// Returns whether the PAC may be applied.
bool validatePAC(const ADObject& user, const PacInfo& pac, PacValidation mode) {
    const uint32_t status = askController(pac);
    if (status == ntstatus::SUCCESS) return true;
    if (mode == PacValidation::enabled && !isRefusal(status)) {
        LOG(logger, WARN,
            "KDC failed to validate PAC checksum for user %s, continue to update user with the "
            "PAC.",
            user.dn().c_str());
        return true;
    }
    LOG(logger, ERROR,
        "KDC failed to validate PAC checksum for user %s, probably already tampered or DC is down: "
        "%s",
        user.dn().c_str(), winErrorToString(static_cast<int32_t>(status)));
    if (mode == PacValidation::enforced) throwNotValidated();
    return false;
}

void writeGroups(const ADObject& user, const PacInfo& pac, const PacUpdateOptions& options,
                 Names& changed) {
    Names sids;
    for (const SID& sid : pac.GroupSids) sids.push_back(sid.toMSString());
    user[PN::ZORV_GROUPSIDLIST] = std::move(sids);
    markMembershipAcquired(user);
    if (options.updateGroupsPkinit) {
        user[PN::ZORV_GROUPSIDLISTPKINIT] = user[PN::ZORV_GROUPSIDLIST].getValues();
        user[PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME] = options.tktExpTime;
    } else {
        user.erase(PN::ZORV_GROUPSIDLISTPKINIT);
        user.erase(PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME);
    }
    user[PN::ZORV_SYSRIGHTSFROMUSERGROUPS] = false;
    changed.insert(changed.end(),
                   {PN::ZORV_GROUPSIDLIST, PN::ZORV_MEMBERSHIPACQUIRED, KNOWN_GROUPS_ACQUIRED,
                    PN::ZORV_UPDATEMEMBERSHIPNEEDED, PN::ZORV_GROUPSIDLISTPKINIT,
                    PN::ZORV_GROUPSIDLISTPKINITEXPIRETIME, PN::ZORV_SYSRIGHTSFROMUSERGROUPS});
    LOG(logger, DEBUG, "User %s: Found %zu groups in PAC.", user.dn().c_str(),
        user[PN::ZORV_GROUPSIDLIST].size());
}

std::string shownTime(int64_t fileTime) {
    if (fileTime == FILE_TIME_NEVER) return "MAXINT64";
    return timeToString(fileTime ? fileTimeToUnixTime(fileTime) : 0);
}

void writeAccount(const ADObject& user, const PacInfo& pac, Names& changed) {
    LOG(logger, DEBUG, "User %s: password times: last %s, min %s, max %s", user.dn().c_str(),
        shownTime(pac.PasswordLastSet).c_str(), shownTime(pac.PasswordCanChange).c_str(),
        shownTime(pac.PasswordMustChange).c_str());
    const auto write = [&](const char* name, ADAttribute value) {
        user[name] = std::move(value);
        changed.push_back(name);
    };
    write(PN::AD_PWDLASTSET, pac.PasswordLastSet);
    write(PN::ZORV_MINPWDAGE, pac.PasswordCanChange);
    write(PN::ZORV_MAXPWDAGE, pac.PasswordMustChange);
    write(PN::ZORV_MAXPWDAGEDISPLAY, pac.PasswordMustChange);
    // A placeholder has no other source for the user's full name.
    if (DN::isFakeObjDN(user.dn()) && !pac.FullName.empty())
        write(PN::AD_DESCRIPTION, pac.FullName);
}

void writeTicketExpiry(const ADObject& user, const PacUpdateOptions& options, Names& changed) {
    if (options.PACTktExpTimeOp == TicketExpiryOp::OP_NONE) return;
    if (options.PACTktExpTimeOp == TicketExpiryOp::OP_UPDATE)
        user[PN::ZORV_MSPAMTGTEXPIRETIME] = options.tktExpTime;
    else
        user.erase(PN::ZORV_MSPAMTGTEXPIRETIME);
    changed.push_back(PN::ZORV_MSPAMTGTEXPIRETIME);
}

bool needsNewRights(const ADObject& user, bool groupsWereFresh) {
    if (threadWork().defersShells()) return false;
    return user.getBool(PN::ZORV_PARTIALUSERINFO, false) || !groupsWereFresh ||
           !user.getBool(PN::ZORV_SYSRIGHTSFROMUSERGROUPS, false) ||
           user.hasValue(REFUSING_LISTS_ATTRIBUTE);
}

// While the KDC was asked, another thread may have read the user anew. The shell then follows from
// that copy's profile, or the former profile's shell would be stored again.
void takeNewerProfile(const ADObject& user) {
    const ADObject cached = dcCache().fetch(cacheKey(user));
    if (!isUsable(cached) || cached.getAcquired() <= user.getAcquired()) return;
    for (const char* name : {PN::ZORV_LOGINSHELL, PN::ZORV_USERREALSHELL, PN::ZORV_SHELLENABLED,
                             REFUSING_LISTS_ATTRIBUTE})
        if (!cached.copyAttribute(user, name)) user.erase(name);
}

// When the rights can't be worked out, the user keeps the last ones.
void refreshRights(const ADObject& user, CacheOps ops, Names& changed) {
    LOG(logger, DEBUG, "Update sysrights from user' PAC: %s", user.dn().c_str());
    takeNewerProfile(user);
    const Names decided = {PN::ZORV_SYSRIGHTS, PN::ZORV_ZONEVISIBLE};
    const ADObject last = user.copy(decided);
    try {
        for (const std::string& name : decided) user.erase(name);
        setShellSlot()(user, ops);
        user[PN::ZORV_SYSRIGHTSFROMUSERGROUPS] = true;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "PAC update error for %s: %s", user.dn().c_str(), e.what());
        for (const std::string& name : decided) last.copyAttribute(user, name);
        return;
    }
    // Only a new preparation takes the Unix identity from the cached copy.
    for (const std::string& name : decided)
        if (last.hasValue(name) && last.getString(name) != user.getString(name))
            expireNoLaterThan(user, wallSeconds());
    changed.insert(changed.end(),
                   {PN::ZORV_PARTIALUSERINFO, PN::ZORV_SYSRIGHTS, PN::ZORV_SYSRIGHTSACQUIRED,
                    PN::ZORV_SYSRIGHTSFROMUSERGROUPS, PN::ZORV_LOGINSHELL, PN::ZORV_USERREALSHELL,
                    PN::ZORV_ZONEVISIBLE, SANDBOXED_ATTRIBUTE, PN::ZORV_OBJECTEXPIRETIME,
                    SHELL_EXPIRE_TIME_ATTRIBUTE, PN::ZORV_SHELLENABLED, REFUSING_LISTS_ATTRIBUTE});
}

}  // namespace

bool isPacOf(const ADObject& user, const PacInfo& pac) {
    return user.sid().empty() || user.sid() == pac.accountSid();
}

PacResult parsePACInfo(krb5_context context, const ADObject& user, const krb5_ticket& ticket,
                       const PacUpdateOptions& options, CacheOps ops) {
    const std::optional<PacInfo> pac = verifiedPac(context, ticket);
    if (!pac || pac->accountSid().empty()) {
        LOG(logger, DEBUG, "Got to end of auth data without finding a good PAC for %s",
            user.dn().c_str());
        if (!options.skipValidation && getPacValidationMode() == PacValidation::enforced &&
            !hasPlaceholderSid(textOf(ticket.enc_part2->client->realm)))
            throwNotValidated();
        return PacResult::none;
    }
    if (!isPacOf(user, *pac)) {
        LOG(logger, WARN, "The ticket of %s is for the account %s, but the user's SID is %s",
            user.dn().c_str(), pac->accountSid().toMSString().c_str(),
            user.sid().toMSString().c_str());
        return PacResult::otherAccount;
    }
    return validatePACAndUpdateUser(user, *pac, options, ops) ? PacResult::applied
                                                              : PacResult::none;
}

bool validatePACAndUpdateUser(const ADObject& user, const PacInfo& pac,
                              const PacUpdateOptions& options, CacheOps ops) {
    const PacValidation mode = getPacValidationMode();
    if (mode != PacValidation::disabled) {
        LOG(logger, DEBUG, "PAC Validation Config:%s; SkipValidation(ie ignore config):%d",
            std::string(pacValidationModeName(mode)).c_str(), options.skipValidation);
        if (!options.skipValidation && !validatePAC(user, pac, mode)) return false;
    }
    updateUserFromPAC(user, pac, options, PacStore::justUpdate, ops);
    return true;
}

void updateUserFromPAC(const ADObject& user, const PacInfo& pac, const PacUpdateOptions& options,
                       PacStore store, CacheOps ops) {
    constexpr const char* OP_NAMES[] = {"OP_NONE", "OP_UPDATE", "OP_DELETE"};
    const auto shown = [](bool flag) { return flag ? "TRUE" : "FALSE"; };
    LOG(logger, DEBUG,
        "Update user %s from PAC, tktExpTime: %" PRId64
        " (justUpdate=%s updateGroups=%s updateGroupsPkinit=%s PACTktExpTimeOp=%s)",
        user.dn().c_str(), options.tktExpTime, shown(store == PacStore::justUpdate),
        shown(options.updateGroups), shown(options.updateGroupsPkinit),
        OP_NAMES[static_cast<int>(options.PACTktExpTimeOp)]);

    const bool groupsWereFresh = isMembershipUpdated(user, CacheOps::read | CacheOps::revalidate);
    Names changed;
    if (options.updateGroups) writeGroups(user, pac, options, changed);
    writeAccount(user, pac, changed);
    // Before the rights: with the end of an older ticket, the new groups would look expired.
    writeTicketExpiry(user, options, changed);
    if (needsNewRights(user, groupsWereFresh)) refreshRights(user, ops, changed);

    if (!has(ops, CacheOps::store)) return;
    dcCache().storeUpdateAttrs(
        user, changed,
        store == PacStore::justUpdate ? ZorvCache::Indexes::keep : ZorvCache::Indexes::update);
}

void refreshPwdTimes(const ADObject& user) {
    LOG_DIAG(userLogger, "refreshPwdTimes for %s from S4U PAC", user.dn().c_str());
    // Time-limited memberships are in the user's own TGT only, so those groups must stay.
    const bool keepGroups = msPamPrivEscalationFeatureEnabled();
    const PacUpdateOptions options{
        .skipValidation = true,
        .updateGroups = !keepGroups,
        .PACTktExpTimeOp = keepGroups ? TicketExpiryOp::OP_NONE : TicketExpiryOp::OP_DELETE};
    try {
        const KerberosContext context = cloneAgentContext();
        if (parsePACInfo(context, user, *getS4U2Self(context, user), options, defaultOps) ==
            PacResult::applied)
            return;
    } catch (const ZORVException& e) {
        LOG_DIAG(userLogger, "Could not get or parse S4U ticket: %s", e.what());
    }
    ensureMaxPwdAgeDisplay(user);
    if (Props().getBool(PN::QUORAD_UNKNOWN_PASSWORD_EXPIRE, false)) {
        LOG_DIAG(userLogger, "Don't know/unexpired, set password never expire");
        user[PN::ZORV_MAXPWDAGE] = PASSWORD_TIME_NONE;
    }
    if (ZorvCache* cache = user.getCache())
        cache->storeUpdateAttrs(user, {PN::ZORV_MAXPWDAGE, PN::ZORV_MAXPWDAGEDISPLAY},
                                ZorvCache::Indexes::keep);
}

}  // namespace zorv
