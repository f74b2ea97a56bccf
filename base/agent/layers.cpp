/*
 * Starts the lower layers in a fixed order and, at the end, drops the connections and domain data
 * that they hold. Start-up also hands two of the agent's own functions down through slots.
 */
#include "base/agent/layers.h"

#include "base/access/startup.h"
#include "base/accounts/startup.h"
#include "base/agent/machine_password.h"
#include "base/agent/start.h"
#include "base/autozone/startup.h"
#include "base/binding/startup.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/slots.h"
#include "base/directory/startup.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_list.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/domains/startup.h"
#include "base/locate/startup.h"
#include "base/logon/startup.h"
#include "base/membership/startup.h"
#include "base/nameservice/startup.h"
#include "base/rights/startup.h"
#include "base/rpc/netlogon_service.h"
#include "base/schemas/startup.h"
#include "base/tickets/startup.h"
#include "base/trusts/startup.h"
#include "base/users/startup.h"
#include "base/zones/hierarchy.h"
#include "base/zones/startup.h"

namespace zorv {

void startLayers() {
    startLocating();
    startBinding();
    startDomains();
    startTickets();
    startDirectory();
    startZones();
    startSchemas();
    startTrusts();
    startUsers();
    startMembership();
    startAutoZone();
    startRights();
    startAccess();
    startAccounts();
    startNameService();
    startLogon();
    // Through these slots, lower code can call functions of the agent without including its
    // headers.
    postStartSlot().fill(postStart);
    changeMachinePasswordSlot().fill(replaceRefusedKeys);
}

void stopLayers() {
    ReleaseNetLogonConnection();
    clearZoneHierarchy();
    clearBindings();
    closeCaches();
    forgetInitCreds();
    // Waits without a limit until a running password change has left its gate. A verification that
    // is still queued then finds no attempt and returns.
    forgetPasswordChange();
    // Empty values replace the old domain's data, so that an agent created later doesn't start
    // with it.
    setDomainList({});
    setAltUpnMap({});
    ntlmDomainMap().clear();
}

}  // namespace zorv
