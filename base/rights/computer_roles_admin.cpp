// What a program does with computer roles when it joins a host to a zone.

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/rights/computer_roles.h"
#include "base/users/attribute_lists.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

// Returns the first store found. An empty result and a missing container end in the same
// NotFoundException, while other directory errors pass through to the caller.
ADObject searchStore(Binding& binding, const std::string& zoneDN) {
    LOG(logger, DEBUG, "Searching for Permora Store in zone %s", zoneDN.c_str());
    try {
        const ADObjectList stores = binding.search(storeSearch(zoneDN));
        if (!stores.empty()) return stores.front();
    } catch (const LDAPNoSuchObjectException&) {
        // The zone has no container for a store either.
    }
    throw NotFoundException("store not found for zone " + zoneDN);
}

// Does nothing when no group has the name. When several do, only the first one returned gets the
// member.
void addToGroup(Binding& binding, const std::string& name, const ADObject& principal) {
    // Escaping keeps characters such as parentheses or an asterisk in the name from changing the
    // filter.
    const ADObjectList groups = binding.search(
        {.filter = "(&(objectCategory=Group)(samAccountName=" + DN::escapeLDAPFilter(name) + "))",
         .attributes = *getGroupAttributes()});
    if (groups.empty()) return;
    if (groups.size() > 1)
        LOG(logger, DEBUG, "multiple group objects with name %s found.", name.c_str());

    LOG(logger, DEBUG, "Found group %s, adding principal %s as its member.",
        groups.front().dn().c_str(), principal.dn().c_str());
    // The update goes out as an addition to the group's members, so the change object needs to
    // name just the new one and the existing members stay.
    const ADObject change = groups.front().copy({});
    change[PN::AD_MEMBER] = principal.dn();
    binding.update(change, Modification::add);
}

}  // namespace

ADObject SearchComputerRole(Binding& binding, std::string_view zoneDN, std::string_view roleName) {
    const ADObject store = searchStore(binding, std::string(zoneDN));
    const std::string name(roleName);
    LOG(logger, DEBUG, "Searching for computer role %s in zone ....", name.c_str());
    // The displayName prefix separates computer roles from other scopes in the store, and the
    // one-level search looks only at the store's direct children. If several roles have the name,
    // the first one is returned.
    const ADObjectList roles = binding.search(
        {.filter = "(&(objectClass=msDS-AzScope)(displayName=" + std::string(COMPUTER_ROLE_MARK) +
                   "*)(msDS-AzScopeName=" + DN::escapeLDAPString(name) + "))",
         .base = store.dn(),
         .attributes = *getAttributeList(AttrListId::azScope),
         .scope = Scope::oneLevel});
    if (roles.size() > 1)
        LOG(logger, DEBUG, "multiple computer role objects with name %s found.", name.c_str());
    return roles.empty() ? nullptr : roles.front();
}

void AddPrincipalToComputerRole(ADBind& binding, const ADObject& computerRole,
                                const ADObject& principal) {
    // A malformed record isn't caught here, so its BadDataException reaches the caller.
    const std::string group =
        readComputerRole(computerRole.getString(PN::AD_MSDS_AZAPPLICATIONDATA)).group;
    if (group.empty())
        LOG(logger, INFO, "No group associated with computer role %s, ignoring.",
            computerRole.dn().c_str());
    const size_t at = group.find('@');
    if (at == group.npos) return;

    const std::string name = group.substr(0, at);
    const std::string domain = group.substr(at + 1);
    LOG(logger, DEBUG, "Searching for group %s associated with computer role %s", group.c_str(),
        computerRole.dn().c_str());
    // Within the binding's own domain any `ADBind` will do. The cast below is needed only to open
    // a second connection modelled on this one.
    if (equalNoCase(domain, binding.getDomain())) return addToGroup(binding, name, principal);

    auto* model = dynamic_cast<ADBinding*>(&binding);
    if (!model)
        throw BadDataException(
            "AD Binding not available to add principal to computer role in AD. ");
    const auto other = std::make_shared<ADBinding>(ADTarget{.domain = domain}, *model);
    // The new binding must be connected before the search for the group. It is used for this one
    // change and released on return.
    other->connect();
    addToGroup(*other, name, principal);
}

}  // namespace zorv::sam
