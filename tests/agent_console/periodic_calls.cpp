/*
 * Gathers the recurring work of a daemon in one constant table, from which a caller takes the
 * name, interval, queue and function of each call. Nothing here keeps time or starts a thread:
 * whoever reads the table through `periodicCalls` has to run each function on the queue that its
 * row names. Small wrappers adapt library functions that need arguments or a decision first, so
 * that each row holds a plain function without parameters. The only state kept between calls is
 * that of the clock synchronization.
 */
#include "tests/agent_console/periodic_calls.h"

#include "base/access/ignore_lists.h"
#include "base/access/overrides.h"
#include "base/access/pam_lists.h"
#include "base/agent/ageing.h"
#include "base/agent/load_balancing.h"
#include "base/agent/machine_password.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/own_computer.h"
#include "base/dns/servers.h"
#include "base/dns/sntp.h"
#include "base/domains/agent_context.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/file_time.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/kerberos/ccache_cleanup.h"
#include "base/kerberos/renewal_keytab.h"
#include "base/locate/discovery.h"
#include "base/logon/prevalidation.h"
#include "base/logon/renewal.h"
#include "base/rights/reload.h"
#include "base/system/command.h"
#include "base/system/random_util.h"
#include "base/trusts/realms.h"
#include "base/trusts/refresh.h"
#include "base/users/attributes.h"

namespace zorv {

namespace {

using namespace std::chrono_literals;

void synchronizeClock() {
    // Whatever `syncIfScheduled` notes here must last from one call to the next. The object is
    // allocated and never destroyed, so a background thread can still use it while the process is
    // ending and static objects are being destroyed.
    static auto& last = *new std::optional<Clock::Monotonic>;
    syncIfScheduled(last);
}

// The hourly call only asks whether the password is due. With the default of 28 days, which is
// 2419200 seconds, it is changed at the first call at which it is at least that old.
void changeDuePassword() {
    const std::chrono::seconds interval(
        Props().getTime(PN::QUORAD_KRB5_PASSWORD_CHANGE_INTERVAL, 'd', 28));
    // The computer is read past the cache, since an old copy would still show the time before the
    // last change and would have the password changed again.
    const auto lastChange = getInt64(findComputer(nullptr, UseCache::no), PN::AD_PWDLASTSET);
    // An interval of zero turns the changes off. Without a known last change there is no age to
    // compare, so nothing is done either.
    if (interval == 0s || !lastChange) return;
    if (wallSeconds() - fileTimeToUnixTime(*lastChange) >= interval.count())
        changePassword(newPassword(), UseKrbCache::yes);
}

// In an outage nobody could say again that a name doesn't exist, and an entry of pam.deny.groups
// that can't be judged refuses everybody. Entries expire after an hour, and the next refresh of the
// listed groups, which renews them, may come half an hour later. After a restart it is also this
// refresh that finds out which other domains are down.
void sweepCaches() {
    // Without a connection the sweep is left out altogether, so old negative entries stay for as
    // long as the outage lasts.
    if (!isConnected()) return;
    for (ZorvCache* cache : {&dcCache(), &gcCache()})
        cache->flushOld(std::chrono::seconds(2h).count(), ZorvCache::Sweep::negativeOnly);
}

void renewTickets() {
    // The renewal works on a context of its own, cloned from the agent's.
    KerberosContext context = cloneAgentContext();
    renewKrb5Credentials(context);
}

// The position of a row matters as well as its interval, since callers may make the calls from top
// to bottom. The rows for `PN::BG_MAIN` stand before those for `PN::BG_SECOND`. Captureless
// lambdas and functions without parameters both convert to the function pointer that a row holds.
constexpr PeriodicCall CALLS[] = {
    {"periodicDnsResweep", 1min, PN::BG_MAIN, [] { periodicDnsResweep(); }},
    {"refresh", 1min, PN::BG_MAIN, refresh},
    {"ageBindings", 1min, PN::BG_MAIN, ageBindings},
    {"refreshBindings", 5min, PN::BG_MAIN, [] { refreshBindings(); }},
    {"flushPendingSettings", 1min, PN::BG_MAIN, [] { flushPendingSettings(); }},
    {"syncIfScheduled", 1min, PN::BG_MAIN, synchronizeClock},
    {"updateDomainInfoMap", 1h, PN::BG_SECOND, [] { updateDomainInfoMap(); }},
    {"updateKrb5ConfWithDomains", 1h, PN::BG_SECOND, updateKrb5ConfWithDomains},
    {"DynamicDnsUpdate", 24h, PN::BG_SECOND, [] { DynamicDnsUpdate(); }},
    {"changePassword", 1h, PN::BG_SECOND, changeDuePassword},
    {"loadSamAndReload", 30min, PN::BG_SECOND, [] { sam::loadSamAndReload(); }},
    {"RefreshPamControlGroups", 30min, PN::BG_SECOND, RefreshPamControlGroups},
    {"NssRefreshPasswdOverrideGroups", 30min, PN::BG_SECOND, NssRefreshPasswdOverrideGroups},
    {"UpdateIgnoreList", 30min, PN::BG_SECOND,
     [] { UpdateIgnoreList(IgnoreListUpdate::ifOutdated); }},
    {"updateUserServiceTickets", 8h, PN::BG_SECOND, updateUserServiceTickets},
    {"renewKrb5Credentials", 4h, PN::BG_SECOND, renewTickets},
    {"cleanCCaches", 1h, PN::BG_SECOND, [] { cleanCCaches(cloneAgentContext()); }},
    {"CleanUnusedInfiniteRenewalUserKeytab", 24h, PN::BG_SECOND,
     CleanUnusedInfiniteRenewalUserKeytab},
    {"flushOld", 30min, PN::BG_SECOND, sweepCaches},
};

}  // namespace

// The span refers to the constant table itself, so it stays valid for the whole run of the
// program.
std::span<const PeriodicCall> periodicCalls() { return CALLS; }

}  // namespace zorv
