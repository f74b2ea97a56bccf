// The directory agent. The daemon holds one, and a command-line program creates one with
// `CreateCLIAgent`; a process never has more than one. The agent starts no thread: its background
// work runs on the time queues "bg-MAIN" and "bg-SECOND", which its owner serves.
//
// docs/agent.md lists the calls that the daemon owes to the library, and shows a small daemon.
#pragma once

#include <mutex>
#include <string>
#include <utility>

#include "base/agent/ageing.h"
#include "base/agent/computer_status.h"
#include "base/agent/credential_cache.h"
#include "base/agent/flush.h"
#include "base/agent/internals.h"
#include "base/agent/load_balancing.h"
#include "base/agent/machine_password.h"
#include "base/agent/start.h"
#include "base/directory/bindings.h"
#include "base/directory/domain_level.h"
#include "base/directory/find.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/own_computer.h"
#include "base/directory/paged_search_data.h"
#include "base/directory/sid_domains.h"
#include "base/domains/agent_context.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/logon/change_password.h"
#include "base/logon/password_logon.h"
#include "base/logon/prevalidation.h"
#include "base/logon/renewal.h"
#include "base/logon/service_logon.h"
#include "base/tickets/s4u.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/update_ccache.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"
#include "base/trusts/domain_dump.h"
#include "base/trusts/realms.h"
#include "base/trusts/refresh.h"
#include "base/trusts/upn_suffixes.h"

namespace zorv {

// Declares a member that forwards to the free function of the same name. That function's header
// documents it.
#define ZORV_AGENT_OPERATION(name)                                  \
    template <class... Arguments>                                   \
    static decltype(auto) name(Arguments&&... arguments) {          \
        return ::zorv::name(std::forward<Arguments>(arguments)...); \
    }

// The free functions in the headers above are the library's interface; most members are only second
// names for them.
class ADAgent final {
public:
    // Returns the process's agent. If there is none yet, creates it when `create` is true and
    // returns null otherwise. With `daemon`, a new agent opens the object caches and uses the
    // host's keytab, and creating it throws IOException when the host is not joined.
    static ADAgent* getAgent(bool create, bool daemon = true);

    // Closes the connections and the caches; afterwards the process can create a new agent. The
    // owner may delete the agent only when no other thread uses it.
    ~ADAgent();
    ADAgent(const ADAgent&) = delete;
    ADAgent& operator=(const ADAgent&) = delete;

    // See start.h.
    void start() { startAgent(); }
    void shutdown() { shutDownAgent(); }
    ZORV_AGENT_OPERATION(postStart)

    // The zone's GUID as 32 digits; empty when the host is in no zone.
    std::string getZone() const { return requireJoinedDomain()->zone; }
    // A text that the owner can store in the agent. The library doesn't read it.
    std::string getAuxText() const;
    void setAuxText(std::string text);

    // Upkeep.
    ZORV_AGENT_OPERATION(ageBindings)
    ZORV_AGENT_OPERATION(disconnectBindings)
    ZORV_AGENT_OPERATION(dumpInternals)
    ZORV_AGENT_OPERATION(flushAllCaches)
    ZORV_AGENT_OPERATION(refreshBindings)
    ZORV_AGENT_OPERATION(ScheduleBGAllCacheFlush)
    ZORV_AGENT_OPERATION(updateInfo2ComputerObject)

    // The machine's account and its place in the domain.
    ZORV_AGENT_OPERATION(changePassword)
    ZORV_AGENT_OPERATION(findComputer)
    ZORV_AGENT_OPERATION(findSite)
    ZORV_AGENT_OPERATION(getInitCreds)
    ZORV_AGENT_OPERATION(getNextClosestSite)
    ZORV_AGENT_OPERATION(getTOD)
    ZORV_AGENT_OPERATION(isMachineAccountEnabled)
    ZORV_AGENT_OPERATION(isTGTStale)
    ZORV_AGENT_OPERATION(pwdChangeStatusText)
    ZORV_AGENT_OPERATION(setCredentialCache)
    ZORV_AGENT_OPERATION(setReacquireTGT)

    // Domains and trusts.
    ZORV_AGENT_OPERATION(domainFromSID)
    ZORV_AGENT_OPERATION(DomainLevelIsPreW2K8)
    ZORV_AGENT_OPERATION(findAltUpnDomains)
    ZORV_AGENT_OPERATION(getDomainLevel)
    ZORV_AGENT_OPERATION(getDomainList)
    ZORV_AGENT_OPERATION(getDomainListText)
    ZORV_AGENT_OPERATION(hasPlaceholderSid)
    ZORV_AGENT_OPERATION(isAltUpnSuffix)
    ZORV_AGENT_OPERATION(isForeignDomain)
    ZORV_AGENT_OPERATION(isForeignSid)
    ZORV_AGENT_OPERATION(isKnownDomain)
    ZORV_AGENT_OPERATION(isOutBoundTrust)
    ZORV_AGENT_OPERATION(updateAltUPNSuffixList)
    ZORV_AGENT_OPERATION(updateDomainInfoMap)
    ZORV_AGENT_OPERATION(updateKrb5ConfWithDomains)

    // Names.
    ZORV_AGENT_OPERATION(crackName)
    ZORV_AGENT_OPERATION(inNtlmAuthList)
    ZORV_AGENT_OPERATION(parseDomain)
    ZORV_AGENT_OPERATION(parseName)
    ZORV_AGENT_OPERATION(parseQualifiedName)
    ZORV_AGENT_OPERATION(resolveNtlmName)
    ZORV_AGENT_OPERATION(splitUpn)

    // Bindings and directory objects.
    ZORV_AGENT_OPERATION(disconnectBinding)
    ZORV_AGENT_OPERATION(find)
    ZORV_AGENT_OPERATION(findBinding)
    ZORV_AGENT_OPERATION(findByName)
    ZORV_AGENT_OPERATION(findObject)
    ZORV_AGENT_OPERATION(findPrincipal)
    ZORV_AGENT_OPERATION(getBinding)
    ZORV_AGENT_OPERATION(getBindingPeerAddress)
    ZORV_AGENT_OPERATION(isConnected)
    ZORV_AGENT_OPERATION(searchGCorDC)

    // Logons and passwords.
    ZORV_AGENT_OPERATION(changeUserPassword)
    ZORV_AGENT_OPERATION(getKerberosUser)
    ZORV_AGENT_OPERATION(getNTLMUser)
    ZORV_AGENT_OPERATION(getPlainTextUser)
    ZORV_AGENT_OPERATION(getUserKDCSalt)
    ZORV_AGENT_OPERATION(getUserServiceTicket)
    ZORV_AGENT_OPERATION(setUserPassword)
    ZORV_AGENT_OPERATION(updateUserServiceTickets)
    ZORV_AGENT_OPERATION(validateUserServiceTicket)
    ZORV_AGENT_OPERATION(verifyCredentials)

    // Users' keys and tickets.
    ZORV_AGENT_OPERATION(clearAllUserAuthInfo)
    ZORV_AGENT_OPERATION(clearUserAuthInfo)
    ZORV_AGENT_OPERATION(getKrb5CredsWithUserAuthInfo)
    ZORV_AGENT_OPERATION(getLoggedInUserNames)
    ZORV_AGENT_OPERATION(getS4U2Proxy)
    ZORV_AGENT_OPERATION(getS4U2Self)
    ZORV_AGENT_OPERATION(getUserAuthInfo)
    ZORV_AGENT_OPERATION(saveUserAuthInfo)
    ZORV_AGENT_OPERATION(saveUserAuthInfoDisconnected)
    ZORV_AGENT_OPERATION(updateUserCCache)

private:
    explicit ADAgent(bool daemon);

    mutable std::mutex m_auxTextMutex;
    std::string m_auxText;
};

#undef ZORV_AGENT_OPERATION

}  // namespace zorv
