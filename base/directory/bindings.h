// The agent's bindings: one for each domain that it reads, and one to a global catalog. They log on
// with the credential cache of `joinedDomain`.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/directory/caching_binding.h"
#include "base/directory/outages.h"

namespace zorv {

// Returns the binding for a domain (in any case) or for GLOBAL_CATALOG, and creates it,
// unconnected, on first use. Never returns null. Throws KerberosException with KRB5_REALM_UNKNOWN
// for a closed domain (closed_domains.h) and for one that neither the domain list nor DNS knows,
// DNSUnavailableException when DNS can't be asked about the domain, and BaseException when there is
// no agent.
BindingPtr getBinding(std::string_view domain);
// Call `getBinding` for the joined domain and for GLOBAL_CATALOG.
BindingPtr dcBinding();
BindingPtr gcBinding();
// Like `gcBinding`, but returns null when the forest's root domain is closed: catalogs are located
// under its name, so there is none to ask.
BindingPtr openCatalog();
// Like `getBinding`, but returns null when there is no agent.
BindingPtr getAgentBinding(std::string_view domain);
// Returns the domain's binding, or null when it has none yet. Creates nothing.
BindingPtr findBinding(std::string_view domain);

// A copy of the table, by domain name in upper case and GLOBAL_CATALOG.
std::map<std::string, BindingPtr, std::less<>> getBindings();
// Closes the connection of the binding with exactly this key, if there is one.
void disconnectBinding(std::string_view key);
// Empties the table. A binding lives on for as long as a caller holds a pointer to it.
void clearBindings();
// Removes the bindings to closed domains from the table.
void dropClosedBindings();

// Returns the address of the domain's controller, such as "10.1.2.3:389"; empty when the domain has
// no connection.
std::string getBindingPeerAddress(std::string_view domain);

// Whether `error` is the exception that `getBinding` throws for an unknown domain.
bool isUnknownDomain(const std::exception& error);

// Whether the agent has started and the joined domain's binding is not in disconnected mode.
bool isConnected();

}  // namespace zorv
