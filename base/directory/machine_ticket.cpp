/*
 * Keeps one record per process of the machine's TGT and replaces the ticket when it is lacking,
 * stale or demanded. `getInitCreds` looks at the record without waiting, then `acquire` passes a
 * gate and looks again before it asks a KDC. A failure is reported to the health table, and may
 * also disconnect the joined domain's bindings and start a password change.
 */
#include "base/directory/machine_ticket.h"

#include <krb5.h>

#include <atomic>
#include <chrono>

#include "base/directory/bindings.h"
#include "base/directory/slots.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/host/health.h"
#include "base/kerberos/machine_credentials.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr std::chrono::hours TGT_LIFETIME{24};
// How long a thread waits for another thread that is getting the TGT, which may have to try several
// silent KDCs.
constexpr std::chrono::minutes LONGEST_WAIT{2};

struct MachineTicket {
    Gate gate{"getting the machine's ticket"};
    std::atomic<bool> wasAcquired{false};
    std::atomic<bool> isReacquireWanted{false};
    // When the ticket was acquired, and when half of its life is over, on the Kerberos clock.
    std::atomic<time_t> acquireTime{0};
    std::atomic<time_t> refreshTime{0};
};

MachineTicket& ticket() {
    // Never deleted, so threads that still run while the process exits can go on using it.
    static auto& ticket = *new MachineTicket;
    return ticket;
}

bool isNeeded(const InitCredsOptions& options) {
    return options.force || !ticket().wasAcquired || (options.checkStale && isTGTStale());
}

void acquire(const JoinedDomain& joined, const InitCredsOptions& options) {
    const Gate::Pass pass = ticket().gate.enter(Deadline::after(LONGEST_WAIT));
    // Another thread may have got a TGT while this one waited.
    if (!isNeeded(options)) return;
    LOG(logger, DEBUG, "(re)acquiring Init credentials: reacquireTGT=%d, force=%d, checkStale=%d",
        ticket().isReacquireWanted.load(), options.force, options.checkStale);
    const KerberosContext context = cloneAgentContext();
    const KerberosPrincipal principal = parsePrincipal(context, joined.principal);
    // If this throws, the flags stay as they were: a wanted replacement remains wanted, and an
    // earlier ticket still counts as acquired. `wasAcquired` is set last, so a thread that sees
    // the first ticket also finds its times.
    ticket().refreshTime =
        getMachineCredsToCCache(context, joined.ccacheName, principal, TGT_LIFETIME);
    ticket().acquireTime = getTOD();
    ticket().isReacquireWanted = false;
    ticket().wasAcquired = true;
    ResetSubSystemHealth(HEALTH_HOST_AUTH);
}

void disconnectJoinedDomain(const JoinedDomain& joined, const char* reason) {
    for (const std::string& key : {joined.domain, std::string(GLOBAL_CATALOG)})
        if (const BindingPtr binding = findBinding(key)) binding->unexpectedDisconnect(reason);
}

bool areKeysRefused(const ZORVException& error) {
    // The first code means that the keytab has no matching key, the second that the KDC did not
    // accept the key.
    return error.rc() == KRB5_KT_NOTFOUND || error.rc() == KRB5KDC_ERR_PREAUTH_FAILED;
}

}  // namespace

void getInitCreds(const InitCredsOptions& options) {
    const JoinedDomainPtr joined = joinedDomain();
    if (!joined || !joined->isDaemon || !isNeeded(options)) return;
    try {
        acquire(*joined, options);
    } catch (const ZORVException& error) {
        SetSubSystemHealth(HEALTH_HOST_AUTH, error, "Host authenticate");
        const bool needsNewPassword = options.allowPasswordReset && areKeysRefused(error);
        if (needsNewPassword || isConnectionFailure(error))
            disconnectJoinedDomain(*joined, error.what());
        // The slot is called only for refused keys with `allowPasswordReset`. Any other failure is
        // rethrown, and so is the refusal when the slot returns false.
        if (!needsNewPassword || !changeMachinePasswordSlot()()) throw;
        // The times are not touched, so the ticket can still count as stale, and a call with
        // `checkStale` then gets another.
        ticket().wasAcquired = true;
    }
}

bool isTGTStale() {
    // A ticket acquired at 1000 with a refresh time of 44200 is fresh from 1000 to 44200 and stale
    // at 999 or 44201. A refresh time of 0 makes it stale at once.
    const time_t now = getTOD();
    // After the domain's clocks were set back, the KDCs find that the ticket is not valid yet.
    if (ticket().acquireTime <= now && now <= ticket().refreshTime) return false;
    LOG(logger, DEBUG, "Kerberos TGT expired");
    return true;
}

bool setReacquireTGT() {
    if (const Gate::Pass pass = ticket().gate.tryEnter())
        ticket().isReacquireWanted = true;
    else
        LOG(logger, DEBUG,
            "Cannot acquire lock for getInitCreds(), this mean getInitCreds() is updating TGT; so "
            "we are good!");
    return isReacquireTGTWanted();
}

bool isReacquireTGTWanted() { return ticket().isReacquireWanted; }

void adoptInitCreds() { ticket().wasAcquired = true; }

void forgetInitCreds() {
    ticket().wasAcquired = false;
    ticket().isReacquireWanted = false;
    ticket().refreshTime = 0;
}

}  // namespace zorv
