#include "base/ldap/udp_binding.h"

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/ldap_socket.h"
#include "base/ldap/slots.h"

namespace zorv {

static LogCategory logger("base.bind.udp");

UDPBinding::UDPBinding(const std::string& server) {
    setServer(server);
    setTimeout(
        fromSeconds(Props().getTime(PN::QUORAD_UDP_TIMEOUT, 's', defaults::QUORAD_UDP_TIMEOUT)));
}

void UDPBinding::reConnect(Timeout timeout) {
    const std::string server = getServer();
    LOG(logger, DEBUG, "UDPBinding::connectToServer - %s", server.c_str());
    try {
        connect(lastKnownAddressSlot()(server), Transport::udp, Deadline::after(timeout));
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Unable to connect to domain:, site:, server:%s reason:%s",
            server.c_str(), e.what());
        throw;
    }
}

ADObject UDPBinding::fetch(const FetchRequest& request) {
    LOG(logger, DEBUG, "LDAP fetch %s:%s", request.dn.c_str(), request.filter.c_str());
    const Lock hold(m_mutex);
    reConnect(getTimeout());
    return LDAPBinding::fetch(request);
}

ADObjectList UDPBinding::search(const SearchRequest& request) {
    LOG(logger, DEBUG, "UDPBinding::search %s:%s", request.base.c_str(), request.filter.c_str());
    const Lock hold(m_mutex);
    reConnect(getSearchTimeout());
    SearchRequest atBase = request;
    atBase.scope = Scope::base;
    return LDAPBinding::search(atBase);
}

}  // namespace zorv
